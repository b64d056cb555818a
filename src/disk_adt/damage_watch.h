// Tells a reader whether a part of its result is missing.
//
//   const damage_watch damage;
//   ... reads ...
//   if (damage.met()) ...

#pragma once

#include "adt/types.h"

namespace vor::disk_adt {

// Whether this thread has met damage since construction: something in any file that can't be read,
// or can't be as it was written. What lies beyond it was skipped.
struct damage_watch {
    static inline thread_local constinit u64 count = 0;  // all damage met so far
    u64 before = count;

    bool met() const { return count != before; }
};

}  // namespace vor::disk_adt
