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

    // Memory that was never used can take longer to get than blocks to read again: a virtual
    // machine may have to ask its host for it. True: the next frames would be such memory, and too
    // little was read again for want of them. Then whoever works gives back as many frames as it
    // takes.
    static bool is_dear() {
        return owed.load(std::memory_order_relaxed) > 0 &&
               in_use.load(std::memory_order_relaxed) + ready > touched;
    }

    // How many were given back so far. Who reads a block again says how many there were when it
    // went: with a few more frames it might still be here.
    static u64 given_back() { return given.load(std::memory_order_relaxed); }
    static void has_read_again(u64 given_then) {
        if (owed.load(std::memory_order_relaxed) > 0 && given - given_then < a_few)
            owed -= read_time;
    }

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
    static constexpr u64 ready = 32;        // frames that are kept for the next steps
    static constexpr u64 a_few = 512;       // that come with more memory, at their usual length
    static constexpr i64 read_time = 2000;  // nanoseconds, of a block that the system has in memory

    static void touch_next();
    static u8* next_of_area();

    static std::atomic<u64> in_use;
    static std::atomic<u64> limit;
    static std::atomic<u64> given;
    static std::atomic<u64> touched;  // frames, used or not
    static std::atomic<i64> owed;     // nanoseconds that the last ones took and no reading yet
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
