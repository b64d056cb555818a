#include "util/fair_lock.h"

#include <algorithm>

namespace vor::util {

using namespace std::chrono_literals;

namespace {

constexpr fair_lock::clock::duration long_time = 500ms;

}  // namespace

void fair_lock::lock() {
    std::unique_lock hold(mutex);
    go_in_alone(hold, owner::none);
}

// As soon as no reader is inside, and nobody or this writer himself has the lock.
void fair_lock::go_in_alone(std::unique_lock<std::mutex>& hold, owner before) {
    if (waiting_writers++ == 0) waiting_since = clock::now();
    while (!is_free(before)) {
        writer_goes.wait(hold);
        writer_called = false;
    }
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

void fair_lock::wait_for_readers() {
    std::unique_lock hold(mutex);
    writer = owner::waits_for_readers;
    waiting_since = clock::now();  // so far, nobody inside has been waited for
    go_in_alone(hold, owner::waits_for_readers);
}

// Until he comes, others may have had the lock several times: calling a second one for each of them
// would take longer than most statements.
void fair_lock::call_writer() {
    if (is_free(owner::waits_for_readers)) return writer_goes.notify_all();  // he is one of them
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

// When the oldest reader has been inside for half a second, and for as long as the writers had
// waited when he came: many long readers one after the other mustn't keep them out for ever.
fair_lock::clock::time_point fair_lock::end_of_patience(const waiting_reader& self) const {
    const clock::time_point since = readers.empty() ? clock::now() : readers[0].since;
    return std::max(self.gives_way_until, since + std::max(long_time, since - waiting_since));
}

bool fair_lock::keeps_readers_out() const {
    return writer == owner::alone || (waiting_writers && writer != owner::with_readers);
}

void fair_lock::lock_shared(clock::time_point gives_way_until) {
    std::unique_lock hold(mutex);
    // So going in asks for no memory: writers would wait for ever for a reader who was called.
    readers.reserve(readers.size() + waiting_readers.size() + 1);
    if (keeps_readers_out()) {
        waiting_reader self{gives_way_until};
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
    readers.push_back({std::this_thread::get_id(), clock::now()});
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
    call_writer();
}

}  // namespace vor::util
