// Small standalone algorithms.

#pragma once

#include "adt/types.h"

namespace vor::algorithm {

// Edit distance: insertions, deletions and replacements of single bytes that turn a into b.
u64 lvst_dis_v1(const char* a, u64 na, const char* b, u64 nb);

// Uniform in [lo, hi]. Threads draw independently.
u64 rnd_bw(u64 lo, u64 hi);

}  // namespace vor::algorithm
