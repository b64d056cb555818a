// What a comparison with any number means for an integer column: "a < 1.5" finds its values up to
// 1, "a < 300" all values of an u08 column, "a == 1.5" none.

#pragma once

#include "db/disk/op_type.h"
#include "db/val.h"

namespace vor::db::sql {

// Whole numbers, both ends included.
struct int_range {
    using wide = __int128;  // holds every integer of every column and the next one on each side

    wide from;
    wide to;

    bool empty() const { return from > to; }
};

// All that an integer column can hold.
int_range range_of(disk::val_info column);

// The whole numbers x for which `x op v` is true. op: eq, gt, ge, lt or le.
int_range matching(disk::op_type op, const disk::val& v);

int_range common(const int_range& a, const int_range& b);

}  // namespace vor::db::sql
