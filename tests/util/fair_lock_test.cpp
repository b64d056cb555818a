#include "util/fair_lock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <shared_mutex>

using vor::util::fair_lock;

namespace {

constexpr fair_lock::clock::duration short_stay{};

// Readers that always overlap, and two writers: no thread sees another's work half done.
TEST(fair_lock, nobody_starves) {
    fair_lock lock;
    std::atomic<bool> writers_are_done = false;
    std::atomic<int> reads = 0;
    int a = 0, b = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&, i] {
            while (!writers_are_done) {
                lock.lock_shared(i % 2 ? short_stay : fair_lock::a_moment);
                const std::shared_lock inside(lock, std::adopt_lock);
                EXPECT_EQ(a, b);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                ++reads;
            }
        });
    }
    const auto write = [&] {
        for (int i = 0; i < 100 || reads < 100; ++i) {
            const int before = reads;
            const std::unique_lock alone(lock);
            EXPECT_LT(reads - before, 100);
            ++a;
            std::this_thread::yield();
            ++b;
        }
    };
    std::thread other(write);
    write();
    other.join();
    writers_are_done = true;
    for (std::thread& reader : readers) reader.join();
}

TEST(fair_lock, newcomers_pass_who_waits_for_a_long_reader) {
    fair_lock lock;
    lock.lock_shared();
    std::atomic<bool> written = false;
    std::thread writer([&] {
        const std::unique_lock alone(lock);
        written = true;
    });
    for (int i = 0; i < 3; ++i) {
        std::thread newcomer([&] { const std::shared_lock inside(lock); });
        newcomer.join();
        EXPECT_FALSE(lock.try_lock());
    }
    EXPECT_FALSE(written);
    lock.unlock_shared();
    writer.join();
}

// Readers enter at once, even if another writer waits. That one enters when the first one leaves.
TEST(fair_lock, a_writer_can_let_readers_in) {
    fair_lock lock;
    std::atomic<bool> written = false;
    std::unique_lock alone(lock);
    std::thread writer([&] {
        const std::unique_lock next(lock);
        written = true;
    });
    std::thread reader;
    {
        const fair_lock::with_readers others_read(lock);
        std::thread([&] { const std::shared_lock inside(lock); }).join();
        std::atomic<bool> is_in = false;
        reader = std::thread([&] {
            const std::shared_lock inside(lock);
            is_in = true;
            std::this_thread::yield();
            EXPECT_FALSE(written);
        });
        while (!is_in) std::this_thread::yield();
    }
    EXPECT_FALSE(written);
    EXPECT_FALSE(lock.try_lock());
    alone.unlock();
    reader.join();
    writer.join();
}

TEST(fair_lock, short_writers_go_together) {
    constexpr int clients = 20;
    fair_lock lock;
    std::atomic<bool> writers_are_done = false;
    std::atomic<int> reads = 0;
    std::thread reader([&] {
        while (!writers_are_done) {
            const std::shared_lock inside(lock);
            ++reads;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    });
    int fewest = clients;  // of several rounds: the threads of a busy machine come late
    for (int round = 0; round < 3; ++round) {
        const int before = reads;
        while (reads == before) std::this_thread::yield();
        std::vector<std::thread> writers;
        for (int i = 0; i < clients; ++i)
            writers.emplace_back([&] { const std::unique_lock alone(lock); });
        for (std::thread& writer : writers) writer.join();
        fewest = std::min(fewest, reads - before);
    }
    EXPECT_LT(fewest, clients / 2);
    writers_are_done = true;
    reader.join();
}

// A woken thread takes longer to acquire the lock than the one that has just released it.
TEST(fair_lock, a_long_writer_who_comes_back_does_not_pass_who_waits) {
    constexpr int turns = 20;
    fair_lock lock;
    std::atomic<bool> other_is_done = false;
    std::atomic<int> long_turns = 0;
    std::thread other([&] {
        for (int i = 0; i < turns; ++i) {
            const int before = long_turns;
            while (long_turns == before) std::this_thread::yield();
            const std::unique_lock alone(lock);
        }
        other_is_done = true;
    });
    while (!other_is_done) {
        const std::unique_lock alone(lock);
        ++long_turns;
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
    other.join();
    EXPECT_LT(long_turns, 3 * turns);
}

// Long readers that enter in turn always overlap. The writers wait for those inside, then all go
// before later readers.
TEST(fair_lock, long_readers_give_way) {
    constexpr int clients = 8;
    fair_lock lock;
    std::atomic<bool> writers_are_done = false;
    std::atomic<int> reads = 0;
    const auto read = [&] {
        while (!writers_are_done) {
            lock.lock_shared(fair_lock::for_long);
            ++reads;
            std::this_thread::sleep_for(std::chrono::milliseconds(600));
            lock.unlock_shared();
        }
    };
    std::vector<std::thread> readers, writers;
    for (int i = 0; i < clients; ++i) {
        readers.emplace_back(read);
        std::this_thread::sleep_for(std::chrono::milliseconds(600 / clients));
    }
    const int before = reads;
    int after = before;
    for (int i = 0; i < clients; ++i) {
        writers.emplace_back([&] {
            const std::unique_lock alone(lock);
            after = reads;
        });
    }
    for (std::thread& writer : writers) writer.join();
    EXPECT_LT(after - before, clients);
    writers_are_done = true;
    for (std::thread& reader : readers) reader.join();
}

TEST(fair_lock, who_stays_longer_than_he_should_does_not_keep_writers_out) {
    constexpr int many = 100;
    fair_lock lock;
    std::atomic<bool> is_written = false;
    std::atomic<int> reads = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&] {
            while (!is_written && reads < many) {
                lock.lock_shared(short_stay);
                const std::shared_lock inside(lock, std::adopt_lock);
                ++reads;
                std::this_thread::sleep_for(3 * fair_lock::a_moment);
            }
        });
        std::this_thread::sleep_for(fair_lock::a_moment);
    }
    lock.lock();
    is_written = true;
    EXPECT_LT(reads, many);
    lock.unlock();
    for (std::thread& reader : readers) reader.join();
}

// A reader let in by a leaving writer has overtaken nobody, so short readers may soon follow it.
TEST(fair_lock, who_was_called_may_be_passed) {
    const auto a_while = std::chrono::milliseconds(700);
    fair_lock lock;
    std::atomic<bool> is_in = false, may_leave = false;
    lock.lock();
    std::thread writer([&] { const std::unique_lock alone(lock); });
    std::thread reader([&] {
        lock.lock_shared(short_stay);
        const std::shared_lock inside(lock, std::adopt_lock);
        is_in = true;
        while (!may_leave) std::this_thread::yield();
    });
    std::this_thread::sleep_for(a_while);
    lock.unlock();
    while (!is_in) std::this_thread::yield();
    const auto start = fair_lock::clock::now();
    lock.lock_shared(short_stay);
    EXPECT_LT(fair_lock::clock::now() - start, a_while / 2);
    lock.unlock_shared();
    may_leave = true;
    reader.join();
    writer.join();
}

// While a long reader is inside, newcomers may enter, but not for ever: they always overlap.
TEST(fair_lock, who_has_let_readers_in_comes_back) {
    fair_lock lock;
    std::unique_lock alone(lock);
    std::atomic<bool> is_back = false;
    std::atomic<int> reads = 0;
    std::vector<std::thread> readers;
    const auto end = fair_lock::clock::now() + std::chrono::seconds(10);
    {
        const fair_lock::with_readers others_read(lock);
        for (int i = 0; i < 8; ++i) {
            readers.emplace_back([&, i] {
                for (int time = i ? 20 + i : 700; !is_back && fair_lock::clock::now() < end;
                     time = 20 + i) {
                    const std::shared_lock inside(lock);
                    ++reads;
                    std::this_thread::sleep_for(std::chrono::milliseconds(time));
                }
            });
        }
        while (reads < 8) std::this_thread::yield();
    }
    is_back = true;
    EXPECT_LT(fair_lock::clock::now(), end - std::chrono::seconds(5));
    alone.unlock();
    for (std::thread& reader : readers) reader.join();
}

}  // namespace
