#include "util/fair_lock.h"

namespace vor::util {

using namespace std::chrono_literals;

// A new writer may overtake one that was notified and hasn't woken yet, but not after the lock was
// held for long: a writer that held it and comes back at once would win every time.
void fair_lock::lock() {
    std::unique_lock hold(mutex);
    if (waiting_writers++ == 0) waiting_since = clock::now();
    bool gives_way = writer_called && clock::now() - waiting_since > 1ms;
    while (gives_way || !is_free()) {
        writer_goes.wait(hold);
        writer_called = gives_way = false;
    }
    --waiting_writers;
    if (writers_first) --writers_first;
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
    if (writer != owner::none) return false;
    if (!waiting_writers) waiting_since = clock::now();
    return readers_leave(hold, (readers.empty() ? clock::now() : readers[0].since) + time);
}

void fair_lock::unlock() {
    const std::lock_guard hold(mutex);
    writer = owner::none;
    if (!waiting_readers.empty()) {
        const clock::time_point now = clock::now();
        // A writer that overtook the notified one has used up that one's place in writers_first.
        const bool writers_go_on = writers_first || writer_called;
        std::erase_if(waiting_readers, [&](reader* r) {
            if (writers_go_on && now - writers_since < r->patience) return false;
            r->is_inside = true;
            r->since = now;
            readers.push_back(*r);
            return true;
        });
        if (!readers.empty()) {
            waiting_since = now;  // no writer has waited for these readers yet
            readers_go.notify_all();
        }
    }
    call_writer();
}

// Readers don't wait for the writers queued behind this one.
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

// Returns true when the caller holds the lock alone. Otherwise readers may enter again as before.
bool fair_lock::readers_leave(std::unique_lock<std::mutex>& hold, clock::time_point end) {
    const owner before = writer;
    writer = owner::waits_for_readers;
    const bool left = readers_left.wait_until(hold, end, [this] { return readers.empty(); });
    writer = left ? owner::alone : before;
    if (!left) readers_go.notify_all();
    return left;
}

void fair_lock::wait_for_readers() {
    std::unique_lock hold(mutex);
    writer = owner::waits_for_readers;
    waiting_since = clock::now();  // no writer has waited for these readers yet
    while (!readers.empty()) readers_left.wait(hold);
    writer = owner::alone;
}

void fair_lock::with_readers::end_with(std::unique_lock<fair_lock>& other) {
    other.lock();
    if (lock.try_alone()) return;
    other.unlock();
    lock.wait_for_readers();
    other.lock();
}

// Notifies one writer at a time. Before it wakes, others may lock and unlock several times: waking
// another writer after each of them would take longer than most statements.
void fair_lock::call_writer() {
    if (writer_called || !waiting_writers || !is_free()) return;
    writer_called = true;
    writer_goes.notify_one();
}

// When this reader may enter although writers wait for those inside.
fair_lock::clock::time_point fair_lock::may_pass(const reader& self) const {
    const reader& oldest = readers[0];
    const bool said_so = oldest.patience > self.patience;
    const clock::duration others_waited = said_so ? 0ms : oldest.since - waiting_since;
    return oldest.since + std::max(self.patience, others_waited);
}

bool fair_lock::keeps_readers_out() const {
    return writer == owner::none ? waiting_writers > 0 : writer != owner::with_readers;
}

void fair_lock::lock_shared(clock::duration stays) {
    std::unique_lock hold(mutex);
    // Reserve now: letting this reader in later must not allocate.
    readers.reserve(readers.size() + waiting_readers.size() + 1);
    reader self{std::this_thread::get_id(), std::max(4 * stays, a_moment)};
    if (keeps_readers_out()) {
        waiting_readers.push_back(&self);
        while (!self.is_inside && keeps_readers_out()) {
            if (readers.empty()) {
                readers_go.wait(hold);
                continue;
            }
            const clock::time_point end = may_pass(self);
            if (end <= clock::now()) break;
            readers_go.wait_until(hold, end);
        }
        if (self.is_inside) return;
        std::erase(waiting_readers, &self);
    }
    self.since = clock::now();
    readers.push_back(self);
}

void fair_lock::unlock_shared() {
    const std::lock_guard hold(mutex);
    const auto thread = std::this_thread::get_id();
    readers.erase(std::find_if(readers.begin(), readers.end(),
                               [&](const reader& r) { return r.thread == thread; }));
    if (readers.empty() && !writers_first) {
        writers_first = waiting_writers;
        writers_since = clock::now();
    }
    if (writer == owner::waits_for_readers && readers.empty()) readers_left.notify_one();
    call_writer();
}

}  // namespace vor::util
