// What a condition on a column selects.

#pragma once

#include "adt/types.h"

namespace vor::db::disk {

// a and b are the condition's operands: values for the comparisons, else counts and positions as
// u64. Positions count rows from 1 in row-id order; all other rows come in value order.
enum class op_type : i32 {
    all = 0,
    max_k = 1,  // the last a rows, or all there are
    min_k = 2,
    max = 3,
    min = 4,
    eq = 5,
    gt = 6,
    lt = 7,
    ge = 8,
    le = 9,
    btw_lege = 10,  // a <= x <= b
    btw_ltge = 11,  // a <= x <  b
    btw_legt = 12,  // a <  x <= b
    btw_ltgt = 13,  // a <  x <  b
    nth = 14,       // the row at position a
    first = 15,
    last = 16,
    range = 17,    // the rows at positions a to b, both included
    first_k = 18,  // the first a rows, or all there are
    last_k = 19,
};

}  // namespace vor::db::disk
