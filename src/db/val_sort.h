// Sorting by values: rows of a result set by their key cells, a column by its own.

#pragma once

#include "adt/vector.h"
#include "db/val.h"

namespace vor::db::disk {

// cells holds the key values of each row, one behind the other. Returns the positions of the rows
// in ascending order; rows with equal keys come in the reverse of their order. Descending is
// exactly the reverse. With a count only the first ones, which takes little more than a look at
// each row. ends receives, for each run of equal keys, the index behind its last row.
adt::vector<u64> sorted(const adt::vector<const val*>& cells, u64 rows, bool descending = false,
                        u64 count = ~u64{0}, adt::vector<u64>* ends = nullptr);

// The same for the values themselves.
adt::vector<u64> ascending(const adt::vector<val>& values, adt::vector<u64>* ends = nullptr);

// To tell values that are no texts apart: equal ones have equal bits, and hardly any others do.
u64 distinct_bits(const val& v);

}  // namespace vor::db::disk
