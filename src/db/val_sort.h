// Sorting by values: rows of a result set by their key cells, a column by its own.

#pragma once

#include "adt/vector.h"
#include "db/val.h"

namespace vor::db::disk {

// cells holds the key values, row after row. Returns the positions of the rows in ascending order,
// with the order of rows with equal keys reversed; descending gives exactly the reverse of that.
// With a count, returns only the first ones, in little more than one pass over the rows. ends
// receives, for each run of equal keys, the index after its last row.
adt::vector<u64> sorted(const adt::vector<const val*>& cells, u64 rows, bool descending = false,
                        u64 count = ~u64{0}, adt::vector<u64>* ends = nullptr);

// The same for a column of values.
adt::vector<u64> ascending(const adt::vector<val>& values, adt::vector<u64>* ends = nullptr);

// A hash of a value that isn't a text: equal values have equal bits, others hardly ever.
u64 distinct_bits(const val& v);

}  // namespace vor::db::disk
