#include "util/fair_lock.h"

#include <algorithm>

namespace vor::util {

void fair_lock::lock() {
    std::unique_lock hold(mutex);
    if (waiting_writers++ == 0) waiting_since = clock::now();
    changed.wait(hold, [this] { return is_free(); });
    --waiting_writers;
    waiting_since = clock::now();
    writing = true;
}

bool fair_lock::try_lock() {
    const std::lock_guard hold(mutex);
    if (!is_free()) return false;
    return writing = true;
}

void fair_lock::unlock() {
    const std::lock_guard hold(mutex);
    writing = false;
    passing = waiting_readers;
    changed.notify_all();
}

// When the oldest reader has been inside for half a second, and for a quarter of the time that the
// writers have waited: many long readers one after the other mustn't keep them out for ever.
fair_lock::clock::time_point fair_lock::end_of_patience() const {
    using namespace std::chrono_literals;
    if (readers.empty()) return clock::time_point::max();
    const clock::duration waited = clock::now() - waiting_since;
    return readers[0].since + std::max<clock::duration>(500ms, waited / 4);
}

void fair_lock::lock_shared() {
    std::unique_lock hold(mutex);
    ++waiting_readers;
    while (writing || (waiting_writers && passing == 0)) {
        const clock::time_point end = writing ? clock::time_point::max() : end_of_patience();
        if (end <= clock::now()) break;
        if (end == clock::time_point::max()) {
            changed.wait(hold);
        } else {
            changed.wait_until(hold, end);
        }
    }
    --waiting_readers;
    if (passing) --passing;
    readers.push_back({std::this_thread::get_id(), clock::now()});
}

void fair_lock::unlock_shared() {
    const std::lock_guard hold(mutex);
    const auto thread = std::this_thread::get_id();
    readers.erase(std::find_if(readers.begin(), readers.end(),
                               [&](const reader& r) { return r.thread == thread; }));
    if (waiting_readers || waiting_writers) changed.notify_all();
}

}  // namespace vor::util
