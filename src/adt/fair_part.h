// Memory that several threads work in side by side. When it is used up, the system refuses whoever
// asks next, mostly a neighbour of the one that took it. So when less than an eighth is left,
// threads are refused that hold more than half of what is left: the less there is, the less
// one may hold, and small requests always find some.
//
//   const fair_part mine;      // while this thread works on one request
//
// Only vectors, long texts in values and replies are counted, but what is left is what the process
// really has.

#pragma once

#include "adt/types.h"

namespace vor::adt {

class fair_part {
public:
    fair_part();
    ~fair_part();
    fair_part(const fair_part&) = delete;
    fair_part& operator=(const fair_part&) = delete;

    // Whoever allocates says so before. Out of memory is the standard exception, here only in a
    // thread that has its part.
    static void take(u64 bytes) {
        held += bytes;
        if ((asked += bytes) >= between_looks) look(bytes);
    }
    static void give(u64 bytes) { held -= bytes; }

private:
    static constexpr u64 between_looks = 1ul << 20;
    static void look(u64 bytes);

    static inline constinit thread_local u64 held = 0;  // below 0 when others' memory was freed
    static inline constinit thread_local u64 asked = 0;
};

}  // namespace vor::adt
