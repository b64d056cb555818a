// What a change of many rows does to one column.

#pragma once

#include "db/dataset.h"
#include "db/disk/row_order.h"
#include "disk_adt/row_set.h"

namespace vor::db::disk {

struct row_change {
    const disk_adt::row_set* rows;         // all of them are in the column
    const row_order* order = nullptr;      // the same with their places in the values, each once,
    const dataset::col* values = nullptr;  // which they get; null: they are deleted
};

}  // namespace vor::db::disk
