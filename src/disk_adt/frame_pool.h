// The memory of all record stores: frames of 4 KiB, taken from one pool for the whole process.
//
// Stores keep what they have read as long as all together stay below one limit. Above it, threads
// make room as they work (journal::make_room): what was not used lately goes, in any store.

#pragma once

#include <atomic>

#include "adt/types.h"
#include "util/threshold.h"

namespace vor::disk_adt {

class frame_pool {
public:
    static inline util::threshold frame_len{"bytes of a frame", 4096, 2048};

    // Reserves the memory of all frames before anything else takes it. False: there isn't enough.
    [[nodiscard]] static bool reserve();

    // A frame with undefined content. Throws std::bad_alloc when out of memory.
    static u8* take() {
        u8* frame;
        take(&frame, 1);
        return frame;
    }
    static void give(u8* frame) { give(&frame, 1); }

    // Many at once: threads would contend for the lock over each one.
    static void take(u8** frames, u64 count);
    static void give(u8* const* frames, u64 count);

    static bool is_full() { return in_use.load(std::memory_order_relaxed) > most(); }

    // The goal of making room: enough that it isn't needed again at once.
    static bool has_room() {
        return in_use.load(std::memory_order_relaxed) <= most() - most() / 64;
    }

    // Whether so many more can be taken before it is full.
    static bool has(u64 frames) {
        return in_use.load(std::memory_order_relaxed) + frames <= most();
    }

    // Steps of a long walk between two checks of the memory. Each may take a frame, and the pool
    // may have only a few hundred left when it counts as full.
    static inline util::threshold between_looks{"steps between two looks at the memory", 64, 2};

    static u64 most() { return limit.load(std::memory_order_relaxed); }

    // In frames, for tests; 0 restores the usual limit.
    static void set_limit(u64 frames);

private:
    static std::atomic<u64> in_use;
    static std::atomic<u64> limit;
};

// Counts the steps of a long walk.
class walk_pace {
public:
    // Whether it is time to check the memory.
    bool is_due() {
        if (--left) return false;
        left = frame_pool::between_looks;
        return true;
    }

private:
    u64 left = frame_pool::between_looks;
};

}  // namespace vor::disk_adt
