// What a change of many rows does to one column.

#pragma once

#include "db/dataset.h"
#include "db/disk/row_order.h"
#include "disk_adt/row_set.h"

namespace vor::db::disk {

struct row_change {
    const disk_adt::row_set* rows;         // all exist in the column
    const row_order* order = nullptr;      // the same rows, each once, with their places in values
    const dataset::col* values = nullptr;  // the new ones; null: the rows are deleted
};

}  // namespace vor::db::disk
