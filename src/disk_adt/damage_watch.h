// Tells whoever reads whether a part of the answer is missing.
//
//   const damage_watch damage;
//   ... reads ...
//   if (damage.met()) ...

#pragma once

#include "adt/types.h"

namespace vor::disk_adt {

// Whether this thread has met damage since: something in any file that can't be as it was written,
// or can't be read. What lies behind it was passed over.
struct damage_watch {
    static inline thread_local constinit u64 count = 0;  // of all that was met
    u64 before = count;

    bool met() const { return count != before; }
};

}  // namespace vor::disk_adt
