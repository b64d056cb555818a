// Several threads on one database, each with its own engine.

#include <atomic>
#include <future>
#include <shared_mutex>
#include <thread>

#include "disk_adt/frame_pool.h"
#include "disk_adt/journal.h"
#include "engine.h"
#include "other_size.h"

namespace vor::db::sql {
namespace {

bool run(disk::db& database, const char* statement) {
    sql engine(database);
    dataset set;
    return engine.execute(statement, set);
}

// Each thread reads the other's table while it changes its own. They would deadlock if locks were
// taken one by one, or if readers were let into a table whose large change holds the other one.
TEST(threads, change_by_each_others_tables) {
    const other_size large("rows of a large change", 2);
    engine e;
    for (const char* s : {"create table a (v i32(true))", "create table b (v i32(true))",
                          "insert into a (v) values (1)", "insert into b (v) values (2)"})
        ASSERT_EQ(e.run(s), "ok");

    std::thread others[] = {
        std::thread([&] {
            for (int i = 0; i < 100; ++i) {
                EXPECT_TRUE(run(*e.database, "insert into a (v) select v from b where first"));
                EXPECT_TRUE(run(*e.database, "update a set v = 1 where v in (select v from b)"));
            }
        }),
        std::thread([&] {
            for (int i = 0; i < 100; ++i) {
                EXPECT_TRUE(run(*e.database, "insert into b (v) select v from a where first"));
                EXPECT_TRUE(run(*e.database, "update b set v = 1 where v in (select v from a)"));
            }
        }),
        std::thread([&] {
            for (int i = 0; i < 30; ++i) {
                EXPECT_TRUE(run(*e.database, "create table c (v i32(true))"));
                EXPECT_TRUE(run(*e.database,
                                "atom_exec insert into c (v) select v from a; update c set v = 0; "
                                "commit"));
                EXPECT_TRUE(run(*e.database, "select v from c exists (select v from b)"));
                EXPECT_TRUE(run(*e.database, "drop table c"));
            }
        }),
    };
    for (std::thread& t : others) t.join();
    EXPECT_EQ(e.run("rows_of a"), "rows: 101");
    EXPECT_EQ(e.run("rows_of b"), "rows: 101");
    EXPECT_EQ(e.faults(), "");
}

// The cells of a row stay together.
TEST(threads, import_into_one_table) {
    engine e;
    ASSERT_EQ(e.run("create table t (a i32(), b i32())"), "ok");
    std::thread others[3];
    for (int n = 0; n < 3; ++n) {
        const std::string file = std::to_string(n) + ".csv";
        std::ofstream rows(file);
        rows << "a,b\n";
        for (int i = n; i < 15000; i += 3) rows << i << ',' << i << '\n';
        rows.close();
        others[n] = std::thread([&e, file] {
            EXPECT_TRUE(run(*e.database, ("import t from csv path = \"" + file + '"').data()));
        });
    }
    for (std::thread& t : others) t.join();
    EXPECT_EQ(e.run("rows_of t"), "rows: 15000");
    EXPECT_EQ(e.run("select * from t inner on a != b"), "a|b: no rows");
    EXPECT_EQ(e.faults(), "");
}

// Long scripts fill a new table: the rows of one are inserted together, those of the others one by
// one after them. A row that a script can't insert is skipped, as everywhere.
TEST(threads, fill_a_new_table_from_scripts) {
    engine e;
    constexpr int rows = 6000;
    for (const bool broken : {false, true}) {
        ASSERT_EQ(e.run("create table t (v i32(), s string64(true))"), "ok");
        std::thread others[3];
        for (int n = 0; n < 3; ++n) {
            std::string script;
            for (int i = 0; i < rows; ++i) {
                script += "insert into t (v, s) values (" + std::to_string(i * 3 + n) +
                          ", \"a text that makes the script longer " + std::to_string(i) + "\");\n";
            }
            if (broken) script += "insert into t (v, s) values (" + std::to_string(n) + ", \"\");";
            const std::string file = std::to_string(n) + ".sql";
            std::ofstream(file) << script;
            others[n] = std::thread(
                [&e, file] { EXPECT_TRUE(run(*e.database, ("exec \"" + file + '"').data())); });
        }
        for (std::thread& t : others) t.join();
        EXPECT_EQ(e.run("rows_of t"), "rows: " + std::to_string(3 * rows));
        EXPECT_EQ(e.faults(), "");
        ASSERT_EQ(e.run("drop table t"), "ok");
    }
}

// Large changes rewrite whole columns while others read and change the table.
TEST(threads, change_all_rows_of_a_table_beside_others) {
    engine e;
    constexpr int rows = 12000;
    ASSERT_EQ(e.run("create table t (k i32(), v i32(true))"), "ok");
    std::string insert = "insert into t (k, v) values ";
    for (int i = 0; i < rows; ++i) insert += (i ? ", (" : "(") + std::to_string(i) + ", 0)";
    ASSERT_EQ(e.run(insert), "ok");

    constexpr int updates = 10;
    std::atomic<int> inserted = 0;
    std::atomic<bool> ends = false;
    std::thread others[] = {
        std::thread([&] {
            for (int i = 0; i < updates; ++i)
                EXPECT_TRUE(run(*e.database, "update t set v = v + 1 where k < 12000"));
            ends = true;
        }),
        std::thread([&] {
            while (!ends) {
                const std::string k = std::to_string(rows + inserted++);
                EXPECT_TRUE(
                    run(*e.database, ("insert into t (k, v) values (" + k + ", 0)").data()));
            }
        }),
        std::thread([&] {
            while (!ends) EXPECT_TRUE(run(*e.database, "select sum(v) from t where k < 100"));
        }),
    };
    for (std::thread& t : others) t.join();
    EXPECT_EQ(e.run("rows_of t"), "rows: " + std::to_string(rows + inserted));
    EXPECT_EQ(e.run("select sum(v) as s from t"), "s: " + std::to_string(rows * updates));
    EXPECT_EQ(e.run("delete from t where v > 0"), "ok");
    EXPECT_EQ(e.run("rows_of t"), "rows: " + std::to_string(inserted));
    EXPECT_EQ(e.faults(), "");
}

// Whichever of two changes comes first, the other one sees its result.
TEST(threads, nobody_changes_what_a_large_change_has_read) {
    const other_size large("rows of a large change", 2);
    engine e;
    for (const char* s : {"create table a (id i32())", "create table b (id i32())"})
        ASSERT_EQ(e.run(s), "ok");
    const auto start = [&e](const char* statement) {
        return std::async(std::launch::async, [&e, statement] { run(*e.database, statement); });
    };
    const struct {
        const char *first_rows, *change, *beside, *question, *answer;
    } cases[] = {
        {"insert into b (id) select id from a", "delete from a where id in (select id from b)",
         "delete from b where id in (select id from a)",
         "select id from a union (select id from b)", "id: 1; 2; 3"},
        {"insert into b (id) values (1)", "delete from a where id not in (select id from b)",
         "insert into b (id) select id from a where id == 3",
         "select id from b where id not in (select id from a)", "id: no rows"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.change);
        for (const char* s : {"truncate table a", "truncate table b",
                              "insert into a (id) values (1), (2), (3)", c.first_rows})
            ASSERT_EQ(e.run(s), "ok");

        std::shared_lock no_files_are_exchanged(e.database->changing);
        const std::future<void> change = start(c.change);
        while (!std::filesystem::exists("qdb/a/id.dt.new") &&
               change.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            std::this_thread::yield();
        EXPECT_FALSE(std::unique_lock(e.database->tab_of("b")->lock, std::try_to_lock));
        const std::future<void> beside = start(c.beside);
        no_files_are_exchanged.unlock();
        change.wait();
        beside.wait();
        EXPECT_EQ(e.run(c.question), c.answer);
    }
}

// The journal is written out and files are exchanged meanwhile.
TEST(threads, change_a_table_beside_a_long_select_from_another) {
    const other_size journal("journal", 4000), large("rows of a large change", 2);
    engine e;
    for (const char* s : {"create table a (v i32(true))", "create table b (v i32())"})
        ASSERT_EQ(e.run(s), "ok");
    engine::make_file("file b.csv: v⏎1⏎2⏎3⏎");

    const std::shared_lock statement(sql::tmt), database(e.database->lock);
    const std::shared_lock select(e.database->tab_of("a")->lock);
    const std::future<void> changes = std::async(std::launch::async, [&e] {
        for (int i = 0; i < 200; ++i)
            EXPECT_TRUE(
                run(*e.database, ("insert into b (v) values (" + std::to_string(i) + ")").data()));
        for (const char* s : {"delete from b where v > 2", "truncate table b",
                              "load b from csv path = \"b.csv\"", "update b set v = v + 10"})
            EXPECT_TRUE(run(*e.database, s)) << s;
    });
    EXPECT_EQ(changes.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    EXPECT_EQ(show(*e.database->tab_of("b")), "1:11 2:12 3:13");
}

// The journal gets far too long, but writing it out is left to the thread with the long change.
TEST(threads, short_statements_do_not_wait_for_a_long_change_of_another_table) {
    const other_size journal("journal", 4000);
    engine e;
    ASSERT_EQ(e.run("create table t (v i32(true))"), "ok");
    std::shared_lock change_of_another(e.database->changing);
    const std::future<void> inserts = std::async(std::launch::async, [&e] {
        for (int i = 0; i < 500; ++i) EXPECT_TRUE(run(*e.database, "insert into t (v) values (1)"));
    });
    EXPECT_EQ(inserts.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    EXPECT_TRUE(e.database->journal().must_flush());
    change_of_another.unlock();
    EXPECT_EQ(e.run("rows_of t"), "rows: 500");
    EXPECT_FALSE(e.database->journal().wants_flush());
}

// Before a change puts its new files in place, it waits for all others, of any table. If it has
// read a table that is locked after its own, it can't let readers in and only waits for a moment.
TEST(threads, read_a_table_whose_new_files_wait_for_others) {
    const other_size large("rows of a large change", 2);
    engine e;
    engine::make_file("file t.csv: v⏎11⏎12⏎13⏎");
    for (const char* s : {"create table u (v i32())", "insert into u (v) values (1), (2), (3)"})
        ASSERT_EQ(e.run(s), "ok");
    for (const char* change : {"update t set v = v + 10", "load t from csv path = \"t.csv\"",
                               "update t set v = v + 10 where v in (select v from u)"}) {
        SCOPED_TRACE(change);
        for (const char* s : {"create table t (v i32())", "insert into t (v) values (1), (2), (3)"})
            ASSERT_EQ(e.run(s), "ok");
        std::shared_lock change_of_another(e.database->changing);
        const std::future<void> done =
            std::async(std::launch::async, [&] { EXPECT_TRUE(run(*e.database, change)); });
        const std::future<void> reads = std::async(std::launch::async, [&e] {
            for (int i = 0; i < 2000; ++i) EXPECT_TRUE(run(*e.database, "select v from t"));
        });
        EXPECT_EQ(reads.wait_for(std::chrono::minutes(1)), std::future_status::ready);
        change_of_another.unlock();
        done.wait();
        EXPECT_EQ(show(*e.database->tab_of("t")), "1:11 2:12 3:13");
        ASSERT_EQ(e.run("drop table t"), "ok");
    }
}

// A long import of another table must not keep changes of this one waiting until it ends.
TEST(threads, change_a_table_whose_load_waits_for_others) {
    engine e;
    engine::make_file("file t.csv: v⏎11⏎12⏎13⏎");
    ASSERT_EQ(e.run("create table t (v i32(true))"), "ok");
    std::shared_lock change_of_another(e.database->changing);
    const std::future<void> load = std::async(std::launch::async, [&] {
        EXPECT_TRUE(run(*e.database, "load t from csv path = \"t.csv\""));
    });
    while (!std::filesystem::exists("qdb/t/v.dt.new")) std::this_thread::yield();
    const std::future<void> changes = std::async(std::launch::async, [&e] {
        for (int i = 0; i < 2000; ++i)
            EXPECT_TRUE(run(*e.database, "insert into t (v) values (1)"));
    });
    EXPECT_EQ(changes.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    change_of_another.unlock();
    load.wait();
    EXPECT_EQ(show(*e.database->tab_of("t")), "1:11 2:12 3:13");
}

// Takes long enough for threads that were started before to get as far as they can.
void insert_often(disk::db& database) {
    std::thread([&] {
        for (int i = 0; i < 2000; ++i) EXPECT_TRUE(run(database, "insert into u (v) values (1)"));
    }).join();
}

// Otherwise the waiting thread would soon have waited so long that it kept small changes out until
// the large one ends.
TEST(threads, a_large_change_does_not_pass_who_waits_for_all_changes) {
    const other_size large("rows of a large change", 2);
    engine e;
    for (const char* s : {"create table t (v i32())", "insert into t (v) values (1), (2), (3)",
                          "create table u (v i32(true))"})
        ASSERT_EQ(e.run(s), "ok");
    bool passes = true;
    for (int round = 0; passes && round < 3; ++round) {  // it may come late on a busy machine
        std::shared_lock change_of_another(e.database->changing);
        const std::future<void> waits = std::async(std::launch::async, [&] {
            const std::unique_lock nobody_changes(e.database->changing);
            passes = std::filesystem::exists("qdb/t/v.dt.new");
        });
        const std::future<void> change = std::async(
            std::launch::async, [&] { EXPECT_TRUE(run(*e.database, "update t set v = v + 10")); });
        insert_often(*e.database);
        change_of_another.unlock();
        waits.wait();
        change.wait();
    }
    EXPECT_FALSE(passes);
}

// Otherwise nobody could read the table until that change ends.
TEST(threads, no_long_change_comes_between_new_files_and_their_places) {
    const other_size large("rows of a large change", 2);
    engine e;
    engine::make_file("file t.csv: v⏎11⏎12⏎13⏎");
    for (const char* s : {"create table t (v i32())", "insert into t (v) values (1), (2), (3)",
                          "create table u (v i32(true))"})
        ASSERT_EQ(e.run(s), "ok");
    for (const char* change : {"update t set v = v + 10", "load t from csv path = \"t.csv\""}) {
        SCOPED_TRACE(change);
        bool comes = true;
        for (int round = 0; comes && round < 3; ++round) {  // they may come late on a busy machine
            util::fair_lock& changing = e.database->changing;
            std::shared_lock change_of_another(changing);
            const std::future<void> done =
                std::async(std::launch::async, [&] { EXPECT_TRUE(run(*e.database, change)); });
            insert_often(*e.database);
            const std::future<void> next = std::async(std::launch::async, [&] {
                changing.lock_shared(util::fair_lock::for_long);
                comes = std::filesystem::exists("qdb/t/v.dt.new");
                changing.unlock_shared();
            });
            insert_often(*e.database);
            change_of_another.unlock();
            done.wait();
            next.wait();
        }
        EXPECT_FALSE(comes);
    }
}

// Readers always overlap. The next long change must not come in between: they would wait for it.
TEST(threads, read_a_table_beside_long_changes_of_others) {
    const other_size large("rows of a large change", 2);
    engine e;
    engine::make_file("file t.csv: v⏎11⏎12⏎13⏎");
    for (const char* s : {"create table t (v i32())", "insert into t (v) values (1), (2), (3)"})
        ASSERT_EQ(e.run(s), "ok");
    util::fair_lock &changing = e.database->changing, &table = e.database->tab_of("t")->lock;
    std::atomic<int> reads = 0;
    std::atomic<bool> ends = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&] {
            while (!ends) {
                const std::shared_lock inside(table);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                ++reads;
            }
        });
    }
    const auto others_read = [&] {
        const auto end = util::fair_lock::clock::now() + std::chrono::seconds(10);
        for (const int before = reads; reads < before + 100;) {
            if (util::fair_lock::clock::now() > end) return false;
            std::this_thread::yield();
        }
        return true;
    };
    for (const char* change : {"update t set v = v + 10", "load t from csv path = \"t.csv\""}) {
        SCOPED_TRACE(change);
        std::shared_lock change_of_another(changing);
        const std::future<void> done =
            std::async(std::launch::async, [&] { EXPECT_TRUE(run(*e.database, change)); });
        EXPECT_TRUE(others_read());
        const std::future<void> next = std::async(std::launch::async, [&] {
            changing.lock_shared(util::fair_lock::for_long);
            EXPECT_TRUE(others_read());
            changing.unlock_shared();
        });
        EXPECT_TRUE(others_read());
        change_of_another.unlock();
        next.wait();
        done.wait();
    }
    ends = true;
    for (std::thread& reader : readers) reader.join();
}

// A change waits for one long select after another. Sessions that may send the next long one wait
// behind it, for as long as it has waited, but not sessions known for short ones.
TEST(threads, short_selects_pass_a_change_that_waits_for_long_ones) {
    using clock = util::fair_lock::clock;
    constexpr std::chrono::milliseconds long_wait(250);
    engine e;
    for (const char* s : {"create table t (v i32(true))", "insert into t (v) values (1)"})
        ASSERT_EQ(e.run(s), "ok");
    util::fair_lock& table = e.database->tab_of("t")->lock;
    clock::duration wait = long_wait;
    for (int round = 0; wait >= long_wait && round < 3; ++round) {  // a busy machine may take long
        std::shared_lock first(table);
        const std::future<void> change = std::async(
            std::launch::async, [&e] { EXPECT_TRUE(run(*e.database, "update t set v = v + 1")); });
        while (std::unique_lock(e.database->lock, std::try_to_lock)) std::this_thread::yield();
        std::promise<void> is_in, may_leave;
        std::thread second([&] {
            const std::shared_lock inside(table);  // half a second later
            is_in.set_value();
            may_leave.get_future().wait();
        });
        is_in.get_future().wait();
        first.unlock();
        const clock::time_point start = clock::now();
        EXPECT_NE(e.run("select v from t"), "refused");
        wait = clock::now() - start;
        may_leave.set_value();
        second.join();
    }
    EXPECT_LT(wait, long_wait);
}

TEST(threads, a_name_is_taken_while_its_table_is_made) {
    engine e;
    const std::unique_ptr<tab> made = e.database->make_tab("t");
    for (const char* s : {"create table t (v i32())", "select 1 as v into t"})
        EXPECT_EQ(e.run(s), "refused \"exists table named t\"") << s;
}

// Memory holds far less than one index: each thread evicts frames of the others' columns, changed
// or not, whenever these aren't in use.
TEST(threads, work_in_little_memory) {
    engine e;
    constexpr int tables = 3, rows = 500;
    std::string script;
    for (int i = 0; i < rows; ++i) script += (i ? ", (" : "(") + std::to_string(i) + ", \"x\")";
    for (int t = 0; t < tables; ++t) {
        const std::string name = "t" + std::to_string(t);
        ASSERT_EQ(e.run("create table " + name + " (v i32(), s string32(true))"), "ok");
        ASSERT_EQ(e.run("insert into " + name + " (v, s) values " + script), "ok");
    }
    disk_adt::frame_pool::set_limit(12);
    std::thread others[tables];
    for (int t = 0; t < tables; ++t) {
        others[t] = std::thread([&e, name = "t" + std::to_string(t)] {
            const std::string statements[] = {
                "update " + name + " set v = v + 1000000, s = \"y\" where v < 250",
                "update " + name + " set s = \"z\" where v in (5, 1000005, 1000200)",
                "select * from t0 order by s, v asc",
                "delete from " + name + " where s == \"x\"",
                "insert into " + name + " (v, s) select v + 5000000, s from " + name,
            };
            for (const std::string& s : statements) EXPECT_TRUE(run(*e.database, s.data())) << s;
        });
    }
    for (std::thread& t : others) t.join();
    disk_adt::frame_pool::set_limit(0);
    EXPECT_EQ(e.faults(), "");
    for (int t = 0; t < tables; ++t) EXPECT_EQ(e.run("rows_of t" + std::to_string(t)), "rows: 500");
}

// The files of the database are exchanged between two statements.
TEST(threads, restore_beside_other_statements) {
    engine e;
    for (const char* s : {"create table u (v i32(true))", "insert into u (v) values (1)",
                          "save u path = \"u.sql\"", "drop table u", "create table t (v i32(true))",
                          "insert into t (v) values (1), (2)", "backup path = \"b.gz\""})
        ASSERT_EQ(e.run(s), "ok");

    std::atomic<bool> restoring = true;
    std::thread others[2];
    for (std::thread& t : others) {
        t = std::thread([&] {
            while (restoring) {
                EXPECT_TRUE(run(*e.database, "insert into t (v) select v from t where first"));
                EXPECT_TRUE(run(*e.database, "select v from t where v == 1"));
            }
        });
    }
    std::thread loading([&] {  // a restore may take the table away again
        while (restoring) {
            run(*e.database, "load u path = \"u.sql\"");
            run(*e.database, "drop table u");
        }
    });
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(run(*e.database, "restore path = \"b.gz\""));
    restoring = false;
    for (std::thread& t : others) t.join();
    loading.join();
    EXPECT_EQ(e.faults(), "");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.tables(), "t 1:1 2:2\n");
}

}  // namespace
}  // namespace vor::db::sql
