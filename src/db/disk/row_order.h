// Rows in the order of their ids, so that a column can be read or changed in one walk.

#pragma once

#include "adt/types.h"
#include "adt/vector.h"

namespace vor::db::disk {

struct row_pick {
    u64 id;
    u64 at;  // the place of its value among those that are read, or given
};
using row_order = adt::vector<row_pick>;

// By ascending ids. If a row is named twice, its last place comes first.
row_order in_order(const adt::vector<u64>& ids);

}  // namespace vor::db::disk
