// qtp: a pool of threads that take tasks from one queue, in the order in which they came.

#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "adt/types.h"

namespace vor::conpar {

class qtp {
public:
    using task = std::function<void()>;

    explicit qtp(u32 threads);
    // Waits for the tasks that run; those still queued are discarded.
    ~qtp();
    qtp(const qtp&) = delete;
    qtp& operator=(const qtp&) = delete;

    // False: the system had no thread for the pool.
    bool is_running() const { return !workers.empty(); }

    void commit(task work);

private:
    void work();

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<task> queue;
    bool stopping = false;
    std::vector<std::thread> workers;
};

inline qtp::qtp(u32 threads) {
    try {
        while (workers.size() < threads) workers.emplace_back(&qtp::work, this);
    } catch (const std::system_error&) {  // it does with those that it got
    }
}

inline qtp::~qtp() {
    {
        const std::lock_guard hold(mutex);
        stopping = true;
        queue.clear();
    }
    changed.notify_all();
    for (std::thread& worker : workers) worker.join();
}

inline void qtp::commit(task work) {
    {
        const std::lock_guard hold(mutex);
        if (stopping) return;
        queue.push_back(std::move(work));
    }
    changed.notify_one();
}

inline void qtp::work() {
    std::unique_lock hold(mutex);
    for (;;) {
        changed.wait(hold, [this] { return stopping || !queue.empty(); });
        if (stopping) return;
        const task next = std::move(queue.front());
        queue.pop_front();
        hold.unlock();
        next();
        hold.lock();
    }
}

}  // namespace vor::conpar
