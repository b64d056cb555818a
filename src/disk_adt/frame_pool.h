// The memory of all record stores: frames of 8 KiB, taken from one pool for the whole process.
//
// Stores keep what they have read as long as all together stay below one limit. Above it, whoever
// works makes room (journal::make_room): what was used least goes, whosever it is.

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

    static bool is_full() { return in_use.load(std::memory_order_relaxed) > most(); }

    // What making room leads to: enough that it isn't needed again at once.
    static bool has_room() {
        return in_use.load(std::memory_order_relaxed) <= most() - most() / 64;
    }

    static u64 most() { return limit.load(std::memory_order_relaxed); }

    // Frames, for tests; 0 is the limit that the machine sets.
    static void set_limit(u64 frames);

private:
    static std::atomic<u64> in_use;
    static std::atomic<u64> limit;
};

}  // namespace vor::disk_adt
