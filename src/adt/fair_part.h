// Shares memory fairly between threads. When memory runs out, the system refuses whichever thread
// asks next, usually not the one that took it. So once less than an eighth is left, a thread that
// holds more than half of what is left is refused: the less there is, the less a thread may hold,
// and small requests always find some.
//
//   const fair_part mine;      // while this thread works on one request
//
// Only vectors, long texts in values and replies are counted, but what is left is measured for the
// whole process.

#pragma once

#include "adt/types.h"

namespace vor::adt {

class fair_part {
public:
    fair_part();
    ~fair_part();
    fair_part(const fair_part&) = delete;
    fair_part& operator=(const fair_part&) = delete;

    // Call before allocating. Throws std::bad_alloc, but only in a thread with a fair_part.
    static void take(u64 bytes) {
        held += bytes;
        if ((asked += bytes) >= between_looks) look(bytes);
    }
    static void give(u64 bytes) { held -= bytes; }

private:
    static constexpr u64 between_looks = 1ul << 20;
    static void look(u64 bytes);

    static inline constinit thread_local u64 held = 0;  // below 0 after freeing others' memory
    static inline constinit thread_local u64 asked = 0;
};

}  // namespace vor::adt
