// A shared mutex: no thread starves, and none waits long behind another waiting thread.
//
// std::shared_mutex lets readers overtake a waiting writer, for ever if there are enough of them.
// In a queue, on the other hand, all threads wait behind a writer that waits for one long reader.
// Here, each reader announces how long it will stay, and
//   - writers and readers take turns: when the last reader leaves, all writers waiting at that
//     moment go first, then all waiting readers;
//   - a new reader may enter before its turn if that hardly prolongs the writers' wait: when the
//     oldest reader inside, or the writers' turn, has taken four times as long as the new one will;
//   - if that oldest reader announced an equal or shorter stay, it has overstayed. The new one then
//     also waits until the writers have waited twice as long as when the oldest one entered.
//     Otherwise a few readers that overstay, one after the other, could starve the writers.
//
// A thread must not hold it shared twice.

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
    // A reader that announces this stay overtakes no waiting writer.
    static constexpr clock::duration for_long = std::chrono::hours(1);

    // For try_lock_for: how long it is worth waiting for others after work that took this long.
    static constexpr clock::duration patience_after(clock::duration work) {
        return std::max<clock::duration>(std::chrono::milliseconds(500), 4 * work);
    }

    void lock();
    bool try_lock();
    // Waits for readers only, and gives up once the oldest one has been inside for that time.
    bool try_lock_for(clock::duration time);
    void unlock();
    void lock_shared(clock::duration stays = a_moment);  // stays: the announced stay, an estimate
    void unlock_shared();

    // For the thread that holds the lock exclusively: while this exists, readers may enter, but no
    // other writer. The destructor waits until the readers have left.
    class with_readers {
    public:
        explicit with_readers(fair_lock& lock) : lock(lock) { lock.let_readers_in(); }
        ~with_readers() { lock.wait_for_readers(); }
        with_readers(const with_readers&) = delete;
        with_readers& operator=(const with_readers&) = delete;

        // Ends this early and locks other, too. Readers may still enter while it waits for other;
        // if they then stay longer than a_moment, other is released until they have left.
        void end_with(std::unique_lock<fair_lock>& other);

    private:
        fair_lock& lock;
    };

private:
    struct reader {
        std::thread::id thread;
        clock::duration patience;  // four times its announced stay, at least a_moment
        bool is_inside = false;
        clock::time_point since{};  // when it entered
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
    std::vector<reader> readers;  // inside, oldest first
    std::vector<reader*> waiting_readers;
    std::condition_variable readers_go;
    u64 waiting_writers = 0;
    bool writer_called = false;       // one of them was notified and hasn't woken yet
    clock::time_point waiting_since;  // when they began to wait for those now inside
    u64 writers_first = 0;            // how many of them still go before the waiting readers
    clock::time_point writers_since;  // when their turn began
    std::condition_variable writer_goes;
    std::condition_variable readers_left;  // for the writer that waits_for_readers
};

}  // namespace vor::util
