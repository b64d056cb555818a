// A shared mutex that lets nobody starve, and nobody wait long for somebody who waits.
//
// std::shared_mutex lets readers pass a waiting writer, for ever when there are enough of them. In
// a queue, on the other hand, everybody waits behind a writer who waits for one long reader. Here
// new readers wait behind a writer as long as those inside have come lately and will soon be gone;
// one who stays long lets them pass. When a writer leaves, the readers who waited for him go first.
//
// A thread must not take it shared twice.

#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "adt/types.h"

namespace vor::util {

class fair_lock {
public:
    void lock();
    bool try_lock();
    void unlock();
    void lock_shared();
    void unlock_shared();

private:
    using clock = std::chrono::steady_clock;
    struct reader {
        std::thread::id thread;
        clock::time_point since;
    };

    bool is_free() const { return !writing && readers.empty() && passing == 0; }
    clock::time_point end_of_patience() const;

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<reader> readers;  // inside, the first one for the longest time
    bool writing = false;
    u64 waiting_readers = 0;
    u64 passing = 0;  // of these, how many may go in before the next writer
    u64 waiting_writers = 0;
    clock::time_point waiting_since;  // the writers
};

}  // namespace vor::util
