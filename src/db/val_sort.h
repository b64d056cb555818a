// Sorting by values: rows of a result set by their key cells, a column by its own.

#pragma once

#include "adt/vector.h"
#include "db/val.h"

namespace vor::db::disk {

// cells holds the key values of each row, one behind the other. Returns the positions of the rows
// in ascending order; rows with equal keys come in the reverse of their order.
adt::vector<u64> ascending(const adt::vector<const val*>& cells, u64 rows);

// The same for the values themselves.
adt::vector<u64> ascending(const adt::vector<val>& values);

}  // namespace vor::db::disk
