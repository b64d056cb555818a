// Whenever the process is killed, two stores that are committed together hold the same finished
// steps afterwards, and nothing of an unfinished one.

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <optional>
#include <random>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "disk_adt/file_bytes.h"
#include "disk_adt/node_store.h"
#include "other_size.h"
#include "power_cut.h"
#include "printed.h"
#include "temp_dir.h"
#include "util/settings.h"

using namespace vor::disk_adt;
using vor::adt::string::xstring;

namespace {

constexpr u64 rec_len = 297;

// Everything that a store reports about itself.
using state = std::vector<u8>;

void put(state& to, const void* from, u64 n) {
    to.insert(to.end(), static_cast<const u8*>(from), static_cast<const u8*>(from) + n);
}

state state_of(node_store& s) {
    state all;
    const i64 root = s.root();
    put(all, &root, sizeof root);
    for (u64 i = 0; i < s.free_count(); ++i) {
        const i64 pos = s.free_at(i);
        put(all, &pos, sizeof pos);
    }
    for (u64 i = 0; i < s.slots(); ++i) put(all, s.view(static_cast<i64>(i * rec_len)), rec_len);
    return all;
}

struct database {
    explicit database(const temp_dir& dir) {
        std::filesystem::create_directory(dir.path + "/t");
        open(dir);
    }
    void open(const temp_dir& dir) {
        rows.reset();
        index.reset();
        if (!log.open(dir / "meta.undo.log")) return;
        rows = node_store::open_store(log, dir / "t/a.dt", dir / "t/a.us", rec_len);
        index = node_store::open_store(log, dir / "t/a.ix", dir / "t/a.iu", rec_len);
    }
    bool is_open() const { return rows && index; }

    state now() {
        state all = state_of(*rows);
        const state more = state_of(*index);
        all.insert(all.end(), more.begin(), more.end());
        return all;
    }

    journal log;
    std::unique_ptr<node_store> rows, index;
};

// Step k always does the same to the same content.
void change(node_store& s, u64 k) {
    std::mt19937_64 random(k);
    const u64 length = k % 2 && k > 1 ? 120 : 6;  // the long ones outgrow a few frames
    for (u64 i = 0; i < length; ++i) {
        std::vector<u8> record(rec_len, static_cast<u8>(random()));
        const i64 some = s.slots() ? static_cast<i64>(random() % s.slots() * rec_len) : -1;
        if (some < 0 || random() % 2) {
            s.set_root(s.alloc(record.data()));
        } else if (random() % 5 == 0 && s.free_count() < s.slots()) {
            s.free(some);
        } else {
            std::memcpy(s.edit(some), record.data(), rec_len / 2);
        }
        if (i % 16 == 15) s.ease();
    }
}

constexpr u64 steps = 10;

bool step(database& db, u64 k) {
    node_store* const both[] = {db.rows.get(), db.index.get()};
    for (node_store* s : both) s->begin_op();
    for (node_store* s : both) change(*s, k);
    if (k % 5 == 2) {
        for (node_store* s : both) s->drop();
        return true;
    }
    if (!db.log.commit(both, 2)) return false;
    if (k % 5 == 4) return db.log.flush();
    if (k == 6) return db.rows->close() && db.rows->reopen();
    return true;
}

class store_kill : public testing::TestWithParam<u64> {
protected:
    void SetUp() override {
        frame_pool::set_limit(GetParam());
        if (GetParam()) vor::util::write_cache_count = 1;
    }
    void TearDown() override {
        frame_pool::set_limit(0);
        vor::util::write_cache_count = 8192;
    }
};

// The states after no step, one, two, ...
std::vector<state> states() {
    const temp_dir dir;
    database db(dir);
    std::vector<state> all = {db.now()};
    for (u64 k = 0; k < steps; ++k) {
        EXPECT_TRUE(step(db, k));
        all.push_back(db.now());
    }
    return all;
}

// For a child: the stores are never closed.
void run(const temp_dir& dir) {
    database& db = *new database(dir);
    ASSERT_TRUE(db.is_open());
    for (u64 k = 0; k < steps; ++k) {
        ASSERT_TRUE(step(db, k));
        finished_steps() = k + 1;
    }
}

TEST_P(store_kill, leaves_whole_steps) {
    const std::vector<state> after = states();
    const temp_dir dir;
    const auto check = [&](u64 n) {
        SCOPED_TRACE("killed at change " + std::to_string(n));
        const u64 done = finished_steps();
        // Recovery may be killed as well.
        kill_at(n % 23 + 1, [&] { ASSERT_TRUE(database(dir).is_open()); });

        database db(dir);
        ASSERT_TRUE(db.is_open());
        const state now = db.now();
        ASSERT_TRUE(now == after[done] || (done < steps && now == after[done + 1]))
            << "step " << done;
        ASSERT_TRUE(step(db, 0));
    };
    at_every_kill(dir.path, [&] { run(dir); }, check, {.step = 3});
}

TEST_P(store_kill, a_power_cut_leaves_whole_steps) {
    const std::vector<state> after = states();
    const temp_dir dir;
    { database made(dir); }
    const auto check = [&](u64 n) {
        SCOPED_TRACE("cut at change " + std::to_string(n));
        const u64 least = synced_steps(), most = std::min(finished_steps() + 1, steps);
        // The power may fail during recovery, too.
        cut_power_at(dir.path, n % 200 + 1, n / 2, [&] { new database(dir); });
        database db(dir);
        ASSERT_TRUE(db.is_open());
        const auto last = after.begin() + i64(most) + 1;
        ASSERT_TRUE(std::find(after.begin() + i64(least), last, db.now()) != last)
            << "none of the states " << least << " to " << most;
    };
    at_every_power_cut(dir.path, "meta.undo.log", [&] { run(dir); }, check,
                       {.first = 9, .step = 3});
}

// Steps that a killed process had finished are replayed. Perhaps none has reached the device yet.
TEST_P(store_kill, a_power_cut_after_a_kill_leaves_whole_steps) {
    const std::vector<state> after = states();
    const temp_dir dir;
    { database made(dir); }
    const auto restart = [&] {
        database& killed = *new database(dir);
        for (u64 k = 0; k < 4; ++k) ASSERT_TRUE(step(killed, k));
        new database(dir);
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE("cut at change " + std::to_string(n));
        database db(dir);
        ASSERT_TRUE(db.is_open());
        ASSERT_TRUE(std::find(after.begin(), after.end(), db.now()) != after.end());
    };
    at_every_power_cut(dir.path, "meta.undo.log", restart, check);
}

// A process ends before it knows whether the log is also empty on the device.
TEST(store_kill, an_emptied_log_does_not_come_back) {
    frame_pool::set_limit(4);
    const auto fill = [](database& db, u64 count, u8 with) {
        const std::vector<u8> record(rec_len, with);
        db.rows->begin_op();
        for (u64 i = 0; i < count; ++i) {
            if (i == db.rows->slots()) db.rows->append(record.data());
            std::memcpy(db.rows->edit(i64(i * rec_len)), record.data(), rec_len);
            if (i % 16 == 15) db.rows->ease();
        }
        ASSERT_TRUE(db.rows->end_op());
    };
    const temp_dir dir;
    {
        database db(dir);
        fill(db, 100, 'a');
    }
    const auto restart = [&] {
        database& killed = *new database(dir);
        fill(killed, 100, 'b');
        {
            const nothing_lasts_at log(3);
            EXPECT_FALSE(killed.log.flush());
        }
        frame_pool::set_limit(0);
        database& next = *new database(dir);
        fill(next, 1, 'c');
        ASSERT_TRUE(next.log.flush());
    };
    const auto check = [&](u64) {
        database db(dir);
        EXPECT_EQ(*db.rows->view(0), 'c');
        EXPECT_EQ(*db.rows->view(i64(rec_len)), 'b');
    };
    at_every_power_cut(dir.path, "meta.undo.log", restart, check, {.first = ~u64{0}});
    frame_pool::set_limit(0);
}

// The disk is full from the n-th write on, then has room again.
TEST_P(store_kill, survives_a_full_disk) {
    for (u64 n = 1, reached = 1; reached; ++n) {
        SCOPED_TRACE("full at write " + std::to_string(n));
        temp_dir dir;
        {
            database db(dir);
            ASSERT_TRUE(db.is_open());
            ASSERT_TRUE(step(db, 0) && step(db, 3));
            const state before = db.now();
            {
                const disk_full_at full(n);
                const bool done = step(db, 7);
                reached = full.was_reached();
                ASSERT_TRUE(done || reached);
                if (!done) {
                    ASSERT_TRUE(db.now() == before);
                }
            }
            ASSERT_TRUE(step(db, 1));
            const state now = db.now();
            ASSERT_TRUE(db.rows->close() && db.rows->reopen());
            ASSERT_TRUE(db.now() == now);
        }
        ASSERT_TRUE(database(dir).is_open());
    }
}

TEST(store_kill, a_failed_sync_ends_all_changes_until_the_next_opening) {
    for (u64 n = 1, failed = 1; failed; ++n) {
        SCOPED_TRACE("sync " + std::to_string(n));
        const temp_dir dir;
        state before;
        {
            database db(dir);
            ASSERT_TRUE(step(db, 0));
            before = db.now();
            {
                const sync_fails_at sync(n);
                failed = !db.log.flush();
                EXPECT_EQ(failed, sync.was_reached());
            }
            EXPECT_EQ(step(db, 1), !failed);
            EXPECT_EQ(db.log.flush(), !failed);
        }
        database db(dir);
        ASSERT_TRUE(db.is_open());
        EXPECT_EQ(db.now() == before, failed);
    }
}

// Files that were inaccessible may be back the next time, as on a network file system.
TEST_P(store_kill, an_opening_that_failed_can_be_tried_again) {
    const auto begin = [](database& db) { return step(db, 0) && step(db, 3); };
    const temp_dir other;
    database whole(other);
    ASSERT_TRUE(begin(whole));
    for (const call kind : {call::open, call::measure, call::read, call::write, call::sync}) {
        for (u64 n = 1, failed = 1; failed; ++n) {
            SCOPED_TRACE("call " + std::to_string(n) + " of kind " + std::to_string(int(kind)));
            const temp_dir dir;
            kill_at(~u64{0}, [&] {
                database& killed = *new database(dir);
                ASSERT_TRUE(begin(killed));
                killed.rows->begin_op();
                change(*killed.rows, 7);
            });
            std::optional<call_fails_at> one(std::in_place, kind, n);
            database db(dir);
            failed = one->was_reached();
            one.reset();
            if (!db.is_open()) db.open(dir);
            ASSERT_TRUE(db.now() == whole.now());
            ASSERT_TRUE(step(db, 1));
        }
    }
}

// Statements on half-restored content would give wrong answers.
TEST(store_kill, what_cannot_be_taken_back_waits_for_the_next_opening) {
    frame_pool::set_limit(4);  // so that a part of it is in the file
    const temp_dir dir;
    state before;
    {
        database db(dir);
        ASSERT_TRUE(step(db, 0) && step(db, 3));
        before = db.now();
        db.rows->begin_op();
        change(*db.rows, 7);
        make_unreadable(dir / "t/a.dt.undo.log");
        db.rows->drop();
        const auto is_refused = [](auto read) {
            const damage_watch damage;
            read();
            return damage.met();
        };
        u8 record[rec_len];
        EXPECT_TRUE(is_refused([&] { (void)db.now(); }));
        EXPECT_TRUE(is_refused([&] { db.rows->copy(0, record); }));
        EXPECT_FALSE(step(db, 1));
    }
    EXPECT_TRUE(database(dir).now() == before);
    frame_pool::set_limit(0);
}

TEST(store_kill, taking_back_needs_no_memory) {
    const other_size gathered("undo entries gathered", 1000);
    frame_pool::set_limit(4);
    const temp_dir dir;
    database db(dir);
    ASSERT_TRUE(step(db, 0) && step(db, 3));
    const state before = db.now();
    db.rows->begin_op();
    change(*db.rows, 7);
    {
        const no_memory_at once(1);
        db.rows->drop();
        EXPECT_FALSE(once.was_reached());
    }
    EXPECT_TRUE(db.now() == before);
    frame_pool::set_limit(0);
}

// Every check finds memory short, and a large delete makes thousands of them.
TEST(store_kill, an_operation_meets_a_full_disk_once) {
    frame_pool::set_limit(4);
    const temp_dir dir;
    database db(dir);
    ASSERT_TRUE(step(db, 0) && step(db, 3));
    const state before = db.now();
    const std::string said = printed_by([&] {
        const no_room_at write(1);
        db.rows->begin_op();
        change(*db.rows, 7);
        db.rows->drop();
    });
    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 1) << said;
    EXPECT_TRUE(db.now() == before);
    frame_pool::set_limit(0);
}

// Other threads may be changing their stores, and the disk may be full.
TEST(store_kill, a_store_without_changes_goes_without_writing_others_out) {
    const temp_dir dir;
    database db(dir);
    ASSERT_TRUE(step(db, 0));
    auto other = node_store::open_store(db.log, dir / "t/n.dt", dir / "t/n.us", rec_len);
    ASSERT_TRUE(other);
    {
        const disk_full_at write(1);
        other.reset();
        EXPECT_FALSE(write.was_reached());
    }
    EXPECT_TRUE(step(db, 1));
    EXPECT_TRUE(db.log.flush());
}

// The unit outgrows the journal's buffer, so it is written in several parts.
TEST(store_kill, a_long_unit_is_whole_or_absent) {
    constexpr u64 records = 20000;
    const std::vector<u8> record(rec_len, 7);
    const temp_dir dir;
    const auto change = [&] {
        database& db = *new database(dir);
        ASSERT_TRUE(db.is_open());
        db.rows->begin_op();
        for (u64 i = 0; i < records; ++i) db.rows->set_root(db.rows->alloc(record.data()));
        ASSERT_TRUE(db.rows->end_op());
        finished_steps() = 1;
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE("killed at change " + std::to_string(n));
        database db(dir);
        ASSERT_TRUE(db.is_open());
        if (finished_steps()) {
            ASSERT_EQ(db.rows->slots(), records);
        }
        ASSERT_TRUE(db.rows->slots() == records || db.rows->slots() == 0);
        ASSERT_EQ(db.rows->root(), db.rows->slots() ? i64{(records - 1) * rec_len} : i64{-1});
    };
    at_every_kill(dir.path, change, check);
}

// Old bytes are in the undo log long before they are overwritten. A power cut may keep them there
// and lose the journal's last units, which had written these bytes.
TEST(store_kill, a_power_cut_in_a_long_operation_puts_nothing_newer_back) {
    const other_size gathered("undo entries gathered", 1000);
    // What each record holds: at first, after a short operation, after a long one.
    const std::string states[] = {"aaaaaaaaaaaaaaaaaaaa", "baaaaaaaaaaaaaaaaaab",
                                  "cccccccccccccccccccb"};
    const auto pos = [](u64 i) { return static_cast<i64>(i * rec_len); };
    const auto content = [&](node_store& s) {
        std::string all;
        for (u64 i = 0; i < s.slots(); ++i) all += static_cast<char>(*s.view(pos(i)));
        return all;
    };
    const auto write = [&](node_store& s, const std::string& to) {
        const std::string from = content(s);
        s.begin_op();
        for (u64 i = 0; i < to.size(); ++i) {
            if (i == s.slots())
                s.append(std::string(rec_len, to[i]).data());
            else if (from[i] != to[i])
                std::memset(s.edit(pos(i)), to[i], rec_len);
        }
        return s.end_op();
    };
    const temp_dir dir;
    const auto change = [&] {
        database& db = *new database(dir);
        ASSERT_TRUE(write(*db.rows, states[1]) && write(*db.rows, states[2]));
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE("cut at change " + std::to_string(n));
        const std::string now = content(*database(dir).rows);
        ASSERT_TRUE(std::find(std::begin(states), std::end(states), now) != std::end(states))
            << now;
    };
    for (u64 seed = 0; seed < 40 && !HasFailure(); seed += 4) {
        ASSERT_TRUE(write(*database(dir).rows, states[0]));
        at_every_power_cut(dir.path, "meta.undo.log", change, check, {}, seed);
    }
}

// Threads commit concurrently; then the process ends without closing anything.
TEST(store_threads, commit_side_by_side) {
    constexpr u64 threads = 4, records = 300;
    const temp_dir dir;
    const auto open = [&](journal& log, u64 t) {
        const xstring name = dir / "c" + xstring::to_string(t);
        return node_store::open_store(log, name + ".dt", name + ".us", rec_len);
    };
    kill_at(~u64{0}, [&] {
        journal log;
        ASSERT_TRUE(log.open(dir / "meta.undo.log"));
        std::vector<std::thread> workers;
        for (u64 t = 0; t < threads; ++t) {
            workers.emplace_back([&, t] {
                const std::vector<u8> record(rec_len, static_cast<u8>(t));
                std::unique_ptr<node_store> store = open(log, t);
                for (u64 i = 0; i < records; ++i) {
                    store->begin_op();
                    store->set_root(store->alloc(record.data()));
                    EXPECT_TRUE(store->end_op());
                }
                (void)store.release();
            });
        }
        for (std::thread& w : workers) w.join();
        _exit(HasFailure());
    });
    journal log;
    ASSERT_TRUE(log.open(dir / "meta.undo.log"));
    for (u64 t = 0; t < threads; ++t) {
        const auto store = open(log, t);
        ASSERT_TRUE(store);
        ASSERT_EQ(store->slots(), records);
        EXPECT_EQ(store->root(), static_cast<i64>((records - 1) * rec_len));
        for (u64 i = 0; i < records; ++i)
            EXPECT_EQ(store->view(static_cast<i64>(i * rec_len))[9], t);
    }
}

// A change that was rolled back still leaves something to write.
TEST(store_threads, close_a_store_while_others_make_room) {
    frame_pool::set_limit(4);
    const temp_dir dir;
    database db(dir);
    for (u64 k = 3; k < 40; k += 2) ASSERT_TRUE(step(db, k));
    const state before = state_of(*db.index);
    std::shared_mutex of_rows, of_index;
    db.rows->used_under(of_rows);
    db.index->used_under(of_index);
    std::atomic<bool> ends = false;
    std::thread reader([&] {
        while (!ends) {
            const std::lock_guard hold(of_rows);
            (void)state_of(*db.rows);
            db.rows->ease();
        }
    });
    for (int i = 0; i < 300; ++i) {
        {
            const std::lock_guard hold(of_index);
            db.index->begin_op();
            for (u64 i = 0; i < db.index->slots(); i += 10) *db.index->edit(i64(i * rec_len)) ^= 1;
            db.index->drop();
        }
        EXPECT_TRUE(db.index->close() && db.index->reopen());
    }
    ends = true;
    reader.join();
    EXPECT_TRUE(state_of(*db.index) == before);
    frame_pool::set_limit(0);
}

INSTANTIATE_TEST_SUITE_P(frames, store_kill, testing::Values(0, 4));

}  // namespace
