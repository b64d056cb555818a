// A shared mutex that lets nobody starve: who comes after a waiting thread waits behind it.
// std::shared_mutex lets readers pass a waiting writer, for ever when there are enough of them.
//
// So a thread must not take it shared twice.

#pragma once

#include <mutex>
#include <shared_mutex>

namespace vor::util {

class fair_lock {
public:
    void lock() {
        const std::lock_guard turn(gate);
        inner.lock();
    }
    void lock_shared() {
        const std::lock_guard turn(gate);
        inner.lock_shared();
    }
    bool try_lock() {
        const std::unique_lock turn(gate, std::try_to_lock);
        return turn && inner.try_lock();
    }
    void unlock() { inner.unlock(); }
    void unlock_shared() { inner.unlock_shared(); }

private:
    std::mutex gate;
    std::shared_mutex inner;
};

}  // namespace vor::util
