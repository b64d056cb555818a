// A shared mutex that lets nobody starve, and nobody wait long for somebody who waits.
//
// std::shared_mutex lets readers pass a waiting writer, for ever when there are enough of them. In
// a queue, on the other hand, everybody waits behind a writer who waits for one long reader. Here a
// writer keeps newcomers out for half a second, in which most readers finish. Then he lets them
// pass for ten times as long, then keeps them out for twice as long as before, and so on.
//
// A thread must not take it shared twice.

#pragma once

#include <chrono>
#include <mutex>
#include <shared_mutex>

namespace vor::util {

class fair_lock {
public:
    void lock() {
        const std::lock_guard first(turn);
        for (std::chrono::milliseconds wait(500);; wait *= 2) {
            if (try_lock_for(wait) || try_inner(10 * wait)) return;
        }
    }
    // Newcomers wait meanwhile.
    bool try_lock_for(std::chrono::milliseconds wait) {
        const std::lock_guard closed(gate);
        return try_inner(wait);
    }
    bool try_lock() {
        const std::unique_lock closed(gate, std::try_to_lock);
        return closed && inner.try_lock();
    }
    void lock_shared() {
        const std::lock_guard passing(gate);
        inner.lock_shared();
    }
    void unlock() { inner.unlock(); }
    void unlock_shared() { inner.unlock_shared(); }

private:
    // By this clock: the thread sanitizer doesn't see locks that are waited for by the other one.
    bool try_inner(std::chrono::milliseconds wait) {
        return inner.try_lock_until(std::chrono::system_clock::now() + wait);
    }

    std::mutex turn;  // of the writers
    std::mutex gate;
    std::shared_timed_mutex inner;
};

}  // namespace vor::util
