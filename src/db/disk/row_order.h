// Rows in the order of their ids: to read or change a column this way is one walk.

#pragma once

#include "adt/types.h"
#include "adt/vector.h"

namespace vor::db::disk {

struct row_pick {
    u64 id;
    u64 at;  // the row's place among the values that are read, or given
};
using row_order = adt::vector<row_pick>;

// By ascending ids. Of a row that is named twice, the last place comes first.
row_order in_order(const adt::vector<u64>& ids);

}  // namespace vor::db::disk
