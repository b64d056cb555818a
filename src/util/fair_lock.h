// A shared mutex that lets nobody starve, and nobody wait long for somebody who waits.
//
// std::shared_mutex lets readers pass a waiting writer, for ever when there are enough of them. In
// a queue, on the other hand, everybody waits behind a writer who waits for one long reader. Here
// new readers wait behind a writer as long as those inside have come lately and will soon be gone;
// one who stays long lets them pass. When a writer leaves, the readers who waited for him go first.
// Only short writers who had to wait go together, or each long reader would let in one of them.
//
// Who will leave soon passes anybody who has stayed for a moment, however long the writers have
// waited: he will be gone first. Not when that one has passed them so himself, or a few who stay
// longer than they should would keep the writers out for ever. Who will stay long himself should
// give way for a while: he doesn't pass, and goes after all writers who wait. A few like him, one
// after the other, would keep a writer out for several times as long as each of them stays.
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
    using clock = std::chrono::steady_clock;
    static constexpr clock::duration a_moment = std::chrono::milliseconds(50);
    static constexpr clock::time_point leaves_soon = clock::time_point::min();

    void lock();
    bool try_lock();
    bool try_lock_for(clock::duration time);  // waits for readers who stay no longer than that
    void unlock();
    void lock_shared(clock::time_point gives_way_until = {});  // or leaves_soon: within a_moment
    void unlock_shared();

    // For who has it exclusively: as long as this lives, readers come in, too, but no other writer.
    class with_readers {
    public:
        explicit with_readers(fair_lock& lock) : lock(lock) { lock.let_readers_in(); }
        ~with_readers() { lock.wait_for_readers(); }
        with_readers(const with_readers&) = delete;
        with_readers& operator=(const with_readers&) = delete;

        // Waits a moment for those inside. False: some stay. Else nobody comes in any more.
        bool try_end() { return lock.try_alone(); }

    private:
        fair_lock& lock;
    };

private:
    struct reader {
        std::thread::id thread;
        clock::time_point since;
        bool passed;  // writers, because he would leave soon
    };
    struct waiting_reader {
        clock::time_point gives_way_until;
        u64 writers_first = 0;  // who waited when the first one left; 0: none has left yet
        bool called = false;
    };
    enum class owner : u8 { none, alone, with_readers, waits_for_readers };

    void let_readers_in();
    bool try_alone();
    bool readers_leave(std::unique_lock<std::mutex>& hold, clock::time_point end);
    void wait_for_readers();
    void end_waiting();
    void call_writer();
    clock::time_point oldest_came() const;
    bool is_free() const { return writer == owner::none && readers.empty() && called == 0; }
    bool keeps_readers_out() const;
    clock::time_point end_of_patience(const waiting_reader& self) const;
    bool is_next(waiting_reader& r, clock::time_point now) const;

    std::mutex mutex;
    owner writer = owner::none;
    std::vector<reader> readers;  // inside, the first one for the longest time
    std::vector<waiting_reader*> waiting_readers;
    u64 called = 0;  // of these, how many go in before the next writer
    std::condition_variable readers_go;
    u64 waiting_writers = 0;
    bool writer_called = false;       // one of these is on his way
    clock::time_point waiting_since;  // the writers
    clock::time_point writers_until;  // so long they go before the readers
    std::condition_variable writer_goes;
    std::condition_variable readers_left;  // for him who had let them in
};

}  // namespace vor::util
