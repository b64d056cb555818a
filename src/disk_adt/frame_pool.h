// The memory of all record stores: frames of 4 KiB, taken from one pool for the whole process.
//
// Stores keep what they have read as long as all together stay below one limit. Above it, whoever
// works makes room (journal::make_room): what was used least goes, whosever it is.

#pragma once

#include <atomic>

#include "adt/types.h"
#include "util/threshold.h"

namespace vor::disk_adt {

class frame_pool {
public:
    static inline util::threshold frame_len{"bytes of a frame", 4096, 2048};

    // Takes the room for all frames now, before others take it. False: there isn't enough.
    [[nodiscard]] static bool reserve();

    // A frame with any content. Out of memory is the standard exception.
    static u8* take() {
        u8* frame;
        take(&frame, 1);
        return frame;
    }
    static void give(u8* frame) { give(&frame, 1); }

    // Many at once: threads would wait for each other over every one.
    static void take(u8** frames, u64 count);
    static void give(u8* const* frames, u64 count);

    static bool is_full() { return in_use.load(std::memory_order_relaxed) > most(); }

    // What making room leads to: enough that it isn't needed again at once.
    static bool has_room() {
        return in_use.load(std::memory_order_relaxed) <= most() - most() / 64;
    }

    // So many more can be taken before it is full.
    static bool has(u64 frames) {
        return in_use.load(std::memory_order_relaxed) + frames <= most();
    }

    // Steps of a long walk between two looks at the memory. Each may take a frame, and the pool has
    // only some hundred left when it counts as full.
    static inline util::threshold between_looks{"steps between two looks at the memory", 64, 2};

    static u64 most() { return limit.load(std::memory_order_relaxed); }

    // Frames, for tests; 0 is the limit that the machine sets.
    static void set_limit(u64 frames);

private:
    static std::atomic<u64> in_use;
    static std::atomic<u64> limit;
};

// Counts the steps of a long walk.
class walk_pace {
public:
    // Whether it is time for a look at the memory.
    bool is_due() {
        if (--left) return false;
        left = frame_pool::between_looks;
        return true;
    }

private:
    u64 left = frame_pool::between_looks;
};

}  // namespace vor::disk_adt
