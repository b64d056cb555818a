// The memory of all record stores: frames of 8 KiB, taken from one pool for the whole process.
//
// Stores keep what they have read as long as all together stay below one limit. Above it, whoever
// works gives back what it holds beyond a small share, and at the end of the statement all stores
// give back what was not used lately, until a quarter of the limit is free again.

#pragma once

#include <atomic>

#include "adt/types.h"

namespace vor::disk_adt {

class frame_pool {
public:
    static constexpr u64 frame_len = 8192;

    // A frame with any content. Out of memory is the standard exception.
    static u8* take();
    static void give(u8* frame);

    // The store at work should give back what it holds beyond its share.
    static bool is_full() { return is_above(4); }
    // Little is left: it should give back all.
    static bool is_short() { return is_above(5); }
    // Between two statements, all stores together go down to this.
    static bool has_room() { return !is_above(3); }

    static u64 most_of_one() { return limit.load(std::memory_order_relaxed) / 16; }

    // Frames, for tests; 0 is the limit that the machine sets.
    static void set_limit(u64 frames);

private:
    static bool is_above(u64 quarters) {
        return in_use.load(std::memory_order_relaxed) >
               limit.load(std::memory_order_relaxed) / 4 * quarters;
    }

    static std::atomic<u64> in_use;
    static std::atomic<u64> limit;
};

}  // namespace vor::disk_adt
