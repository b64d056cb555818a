// A shared mutex that lets nobody starve, and nobody wait long for somebody who waits.
//
// std::shared_mutex lets readers pass a waiting writer, for ever when there are enough of them. In
// a queue, on the other hand, everybody waits behind a writer who waits for one long reader. Here
//   - writers and readers take turns: first all writers who waited when the last reader left, then
//     all readers who wait;
//   - a reader goes before waiting writers when that hardly makes them wait longer: after he has
//     waited, or somebody has been inside, for ten times as long as he will stay. Of one who was
//     let in so as he would be gone at once, and still is there, that isn't enough: he must have
//     been inside for as long as the writers had waited when he came, or a few like him, one after
//     the other, would keep them out for ever.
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
    static constexpr clock::duration for_long = std::chrono::hours(1);

    void lock();
    bool try_lock();
    bool try_lock_for(clock::duration time);  // waits for readers who stay no longer than that
    void unlock();
    void lock_shared(clock::duration stays = a_moment);  // about so long
    void unlock_shared();

    // For who has it exclusively: as long as this lives, readers come in, too, but no other writer.
    class with_readers {
    public:
        explicit with_readers(fair_lock& lock) : lock(lock) { lock.let_readers_in(); }
        ~with_readers() { lock.wait_for_readers(); }
        with_readers(const with_readers&) = delete;
        with_readers& operator=(const with_readers&) = delete;

        // Ends it, and locks another one, too. While others have that one they still come in here;
        // while some stay here, others may have that one.
        void end_with(std::unique_lock<fair_lock>& other);

    private:
        fair_lock& lock;
    };

private:
    struct reader {
        std::thread::id thread;
        clock::duration stays;
        clock::time_point since;
    };
    struct waiting_reader {
        clock::duration stays, patience;
        clock::time_point since;
        bool called = false;
    };
    enum class owner : u8 { none, alone, with_readers, waits_for_readers };

    void let_readers_in();
    bool try_alone();
    bool readers_leave(std::unique_lock<std::mutex>& hold, clock::time_point end);
    void wait_for_readers();
    void end_waiting();
    void call_writer();
    clock::time_point may_pass(const waiting_reader& self) const;
    bool is_free() const { return writer == owner::none && readers.empty() && called == 0; }
    bool keeps_readers_out() const;

    std::mutex mutex;
    owner writer = owner::none;
    std::vector<reader> readers;  // inside, the first one for the longest time
    std::vector<waiting_reader*> waiting_readers;
    u64 called = 0;  // of these, how many go in before the next writer
    std::condition_variable readers_go;
    u64 turns = 0;         // that writers have had
    u64 readers_turn = 0;  // after so many, all readers go who wait
    u64 waiting_writers = 0;
    bool writer_called = false;       // one of these is on his way
    clock::time_point waiting_since;  // the writers, for those inside
    std::condition_variable writer_goes;
    std::condition_variable readers_left;  // for him who had let them in
};

}  // namespace vor::util
