#include "util/fair_lock.h"

#include <algorithm>

namespace vor::util {

using namespace std::chrono_literals;

namespace {

constexpr fair_lock::clock::duration short_time = 1ms, long_time = 500ms;

}  // namespace

// A newcomer may pass the one who was called, but not after a long turn: whoever had that and comes
// back at once would always be there first.
void fair_lock::lock() {
    std::unique_lock hold(mutex);
    if (waiting_writers++ == 0) waiting_since = clock::now();
    bool gives_way = writer_called && clock::now() - waiting_since > short_time;
    while (gives_way || !is_free()) {
        writer_goes.wait(hold);
        writer_called = gives_way = false;
    }
    end_waiting();
}

void fair_lock::end_waiting() {
    --waiting_writers;
    waiting_since = clock::now();
    writer = owner::alone;
}

bool fair_lock::try_lock() {
    const std::lock_guard hold(mutex);
    if (!is_free()) return false;
    writer = owner::alone;
    return true;
}

bool fair_lock::try_lock_for(clock::duration time) {
    std::unique_lock hold(mutex);
    if (writer != owner::none || called) return false;
    if (!waiting_writers) waiting_since = clock::now();
    return readers_leave(hold, oldest_came() + time);
}

void fair_lock::unlock() {
    const std::lock_guard hold(mutex);
    writer = owner::none;
    if (!waiting_readers.empty()) {
        const clock::time_point now = clock::now();
        for (waiting_reader* r : waiting_readers) {
            r->called = is_next(*r, now);
            called += r->called;
        }
        if (called) readers_go.notify_all();
    }
    call_writer();
}

// Nobody waits for the writers behind him.
void fair_lock::let_readers_in() {
    const std::lock_guard hold(mutex);
    writer = owner::with_readers;
    readers_go.notify_all();
}

bool fair_lock::try_alone() {
    std::unique_lock hold(mutex);
    waiting_since = clock::now();
    return readers_leave(hold, waiting_since + a_moment);
}

// True: he is alone. Else newcomers are let in again as before.
bool fair_lock::readers_leave(std::unique_lock<std::mutex>& hold, clock::time_point end) {
    const owner before = writer;
    writer = owner::waits_for_readers;
    ++waiting_writers;
    if (readers_left.wait_until(hold, end, [this] { return readers.empty(); })) {
        end_waiting();
        return true;
    }
    --waiting_writers;
    writer = before;
    readers_go.notify_all();
    return false;
}

void fair_lock::wait_for_readers() {
    std::unique_lock hold(mutex);
    writer = owner::waits_for_readers;
    ++waiting_writers;
    waiting_since = clock::now();  // so far, nobody inside was waited for
    while (!readers.empty()) readers_left.wait(hold);
    end_waiting();
}

// Until he comes, others may have had the lock several times: calling a second one for each of them
// would take longer than most statements.
void fair_lock::call_writer() {
    if (writer_called || !waiting_writers || !is_free()) return;
    writer_called = true;
    writer_goes.notify_one();
}

// Asked whenever a writer leaves. No reader is called yet then.
bool fair_lock::is_next(waiting_reader& r, clock::time_point now) const {
    if (!waiting_writers) return true;
    if (now < writers_until) return false;
    if (r.gives_way_until <= now) return true;
    if (r.writers_first) return --r.writers_first == 0;
    r.writers_first = waiting_writers;
    return false;
}

fair_lock::clock::time_point fair_lock::oldest_came() const {
    return readers.empty() ? clock::now() : readers[0].since;
}

// When the oldest reader has been inside for half a second, and for as long as the writers had
// waited when he came: many long readers one after the other mustn't keep them out for ever.
fair_lock::clock::time_point fair_lock::end_of_patience(const waiting_reader& self) const {
    const clock::time_point since = oldest_came();
    if (self.gives_way_until == leaves_soon && !(readers.size() && readers[0].passed))
        return since + a_moment;
    return std::max(self.gives_way_until, since + std::max(long_time, since - waiting_since));
}

bool fair_lock::keeps_readers_out() const {
    return writer == owner::alone || (waiting_writers && writer != owner::with_readers);
}

void fair_lock::lock_shared(clock::time_point gives_way_until) {
    std::unique_lock hold(mutex);
    // So going in asks for no memory: writers would wait for ever for a reader who was called.
    readers.reserve(readers.size() + waiting_readers.size() + 1);
    waiting_reader self{gives_way_until};
    if (keeps_readers_out()) {
        waiting_readers.push_back(&self);
        while (!self.called && keeps_readers_out()) {
            if (writer == owner::alone) {
                readers_go.wait(hold);
                continue;
            }
            const clock::time_point end = end_of_patience(self);
            if (end <= clock::now()) break;
            readers_go.wait_until(hold, end);
        }
        std::erase(waiting_readers, &self);
        called -= self.called;
    }
    const bool passes = !self.called && gives_way_until == leaves_soon && keeps_readers_out();
    readers.push_back({std::this_thread::get_id(), clock::now(), passes});
}

void fair_lock::unlock_shared() {
    const std::lock_guard hold(mutex);
    const auto thread = std::this_thread::get_id();
    const auto self = std::find_if(readers.begin(), readers.end(),
                                   [&](const reader& r) { return r.thread == thread; });
    if (waiting_writers && readers.size() == 1) {
        const clock::time_point now = clock::now();
        writers_until = now + std::min<clock::duration>(now - self->since, 10ms);
    }
    readers.erase(self);
    if (writer == owner::waits_for_readers && readers.empty()) readers_left.notify_one();
    call_writer();
}

}  // namespace vor::util
