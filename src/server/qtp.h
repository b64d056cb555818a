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

    void add(task work);
    template <class... Call>
    auto commit(Call&&... call);  // gives a future: server/tools/qtp_commit.h

private:
    struct sleeper {
        std::condition_variable wake;
        bool called = false;
    };

    void work();
    static void call(sleeper& worker);

    std::mutex mutex;
    std::deque<task> queue;
    std::vector<sleeper*> idle;  // the last one in is woken first: its caches are still warm
    bool stopping = false;
    std::vector<std::thread> workers;
};

inline qtp::qtp(u32 threads) {
    try {
        while (workers.size() < threads) workers.emplace_back(&qtp::work, this);
    } catch (const std::system_error&) {  // the pool makes do with those that started
    }
}

inline qtp::~qtp() {
    {
        const std::lock_guard hold(mutex);
        stopping = true;
        queue.clear();
        for (sleeper* worker : idle) call(*worker);
    }
    for (std::thread& worker : workers) worker.join();
}

inline void qtp::add(task work) {
    const std::lock_guard hold(mutex);
    if (stopping) return;
    queue.push_back(std::move(work));
    if (idle.empty()) return;
    call(*idle.back());
    idle.pop_back();
}

inline void qtp::call(sleeper& worker) {
    worker.called = true;
    worker.wake.notify_one();
}

inline void qtp::work() {
    sleeper self;
    std::unique_lock hold(mutex);
    while (!stopping) {
        if (queue.empty()) {
            self.called = false;
            idle.push_back(&self);
            self.wake.wait(hold, [&self] { return self.called; });
            continue;
        }
        const task next = std::move(queue.front());
        queue.pop_front();
        hold.unlock();
        next();
        hold.lock();
    }
}

}  // namespace vor::conpar
