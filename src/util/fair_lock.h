// A shared mutex that lets nobody starve, and nobody wait long for somebody who waits.
//
// std::shared_mutex lets readers pass a waiting writer, for ever when there are enough of them. In
// a queue, on the other hand, everybody waits behind a writer who waits for one long reader. Here
//   - writers and readers take turns: first all writers who waited when the last reader left, then
//     all readers who wait;
//   - a reader goes in earlier when the writers hardly wait longer for it: once their turn has
//     lasted, or somebody has been inside, for four times as long as he will stay;
//   - how long that is may be wrong. So behind one who should have left no later than he will, and
//     is still inside, he waits until that one has been there for as long as the writers had waited
//     when he came. Else a few who stay too long would keep them out for ever, one after the other.
//
// A thread must not take it shared twice.

#pragma once

#include <algorithm>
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

    // For try_lock_for: so long it pays to wait for others after work that took so long.
    static constexpr clock::duration patience_after(clock::duration work) {
        return std::max<clock::duration>(std::chrono::milliseconds(500), 4 * work);
    }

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
        clock::duration patience;
        bool is_inside = false;
        clock::time_point since{};  // he is
    };
    enum class owner : u8 { none, alone, with_readers, waits_for_readers };

    void let_readers_in();
    bool try_alone();
    bool readers_leave(std::unique_lock<std::mutex>& hold, clock::time_point end);
    void wait_for_readers();
    void call_writer();
    clock::time_point may_pass(const reader& self) const;
    bool is_free() const { return writer == owner::none && readers.empty(); }
    bool keeps_readers_out() const;

    std::mutex mutex;
    owner writer = owner::none;
    std::vector<reader> readers;  // inside, the first one for the longest time
    std::vector<reader*> waiting_readers;
    std::condition_variable readers_go;
    u64 waiting_writers = 0;
    bool writer_called = false;       // one of these is on his way
    clock::time_point waiting_since;  // they are, for those inside
    u64 writers_first = 0;            // so many of them go before all readers who wait
    clock::time_point writers_since;  // it is their turn
    std::condition_variable writer_goes;
    std::condition_variable readers_left;  // for him who had let them in
};

}  // namespace vor::util
