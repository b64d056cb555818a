// On a full disk, statements are refused until there is room again; on a broken one, until the
// database is reopened.

#include <sys/resource.h>

#include <atomic>
#include <shared_mutex>
#include <thread>

#include "engine.h"
#include "kill_at.h"
#include "other_size.h"

namespace vor::db::sql {
namespace {

// Inserts 2000 more rows, or none.
bool fill(engine& e, int& rows) {
    std::string statement = "insert into t (a) values (" + std::to_string(rows) + ")";
    for (int i = 1; i < 2000; ++i) statement += ", (" + std::to_string(rows + i) + ")";
    if (e.run(statement) != "ok") return false;
    rows += 2000;
    return true;
}

// The first word of the answer; the reason and the file follow it in quotes.
std::string answer(engine& e, const std::string& statement) {
    const std::string all = e.run(statement);
    return all.substr(0, all.find(' '));
}

// Space is already reserved for the rows that the files don't hold yet.
TEST(full_disk, lets_tables_be_dropped_and_the_database_opened) {
    engine e;
    for (const char* s :
         {"create table t (a i32())", "create table u (a i32())", "insert into u (a) values (1)"})
        ASSERT_EQ(e.run(s), "ok");
    int rows = 0;
    ASSERT_TRUE(fill(e, rows));
    {
        const no_room_at write(1);
        while (fill(e, rows)) {
        }
        EXPECT_EQ(std::filesystem::file_size("qdb/meta.undo.log"), 293);  // leaves others room
        EXPECT_EQ(answer(e, "drop table u"), "ok");
        e.reopen();
        EXPECT_EQ(e.run("rows_of t"), "rows: " + std::to_string(rows));
        EXPECT_EQ(e.faults(), "");
    }
    EXPECT_TRUE(fill(e, rows));
    EXPECT_EQ(answer(e, "create table u (a i32())"), "ok");
}

TEST(full_disk, refuses_a_new_table_and_nothing_after_it) {
    engine e;
    ASSERT_EQ(e.run("create table t (a i32())"), "ok");
    ASSERT_EQ(e.run("insert into t (a) values (1)"), "ok");
    bool full = true;
    for (u64 n = 1; full; ++n) {
        SCOPED_TRACE("full at write " + std::to_string(n));
        {
            const no_room_at write(n);
            const std::string said = e.run("create table n (x i32(), y i8())");
            const bool made = said == "ok";
            EXPECT_EQ(made, said.find("No space left") == std::string::npos) << said;
            full = write.was_reached();
            EXPECT_TRUE(made || full);
            EXPECT_EQ(answer(e, "drop table n"), made ? "ok" : "refused");
        }
        for (const char* s : {"insert into t (a) values (2)", "create table n (x i32())",
                              "alter table t add b i8(true)", "alter table t drop b",
                              "truncate table t", "insert into t (a) values (1)", "drop table n"})
            ASSERT_EQ(e.run(s), "ok") << s;
    }
}

// A busy server always runs some statement: after a refusal, the repair keeps the others out.
TEST(full_disk, what_it_has_interrupted_goes_on_beside_others) {
    engine e;
    for (const char* s : {"create table t (v i32(true))", "insert into t (v) values (1)"})
        ASSERT_EQ(e.run(s), "ok");
    for (u64 n = 1; !e.database->is_interrupted(); ++n) {
        e.reopen();
        const disk_full_at write(n);
        e.run("truncate table t");
        ASSERT_TRUE(write.was_reached());
    }
    std::atomic<int> uses = 0;
    std::atomic<bool> ends = false;
    std::vector<std::thread> others;
    for (int i = 0; i < 4; ++i) {
        others.emplace_back([&] {
            while (!ends) {
                const std::shared_lock inside(e.database->lock);
                ++uses;
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
        });
    }
    while (uses < 4) std::this_thread::yield();
    std::string rows = "refused";
    for (int i = 0; i < 3 && rows.starts_with("refused"); ++i) rows = e.run("select v from t");
    EXPECT_EQ(rows, "v: no rows");
    ends = true;
    for (std::thread& other : others) other.join();
}

// The first statement that meets the broken disk leaves something in the journal. The second, a
// long one, doesn't: it syncs a file before it ends.
TEST(broken_disk, refuses_every_change_with_one_reason) {
    const other_size spills("undo entries gathered", 200);
    engine e;
    e.make_file("file t.csv: a⏎7⏎");
    for (const char* s : {"create table t (a i32())", "insert into t (a) select seq(300) as a"})
        ASSERT_EQ(e.run(s), "ok");
    for (const char* first : {"drop table t", "insert into t (a) select a + 300 from t"}) {
        {
            const sync_fails_at one(1);
            EXPECT_TRUE(e.run(first).ends_with(": Input/output error.\"")) << first;
        }
        for (const char* s : {"drop table t", "alter table t rename a b", "alter table t drop a",
                              "alter table t modify a i8(true)", "truncate table t",
                              "insert into t (a) values (999)", "update t set a = 999 where a == 1",
                              "delete from t", "load t from csv path = \"t.csv\"",
                              "load s path = \"s.sql\"", "restore path = \"b.gz\""})
            EXPECT_EQ(e.run(s),
                      "refused \"qdb/meta.undo.log: a file could not be synced, open the database "
                      "again.\"")
                << first << ", " << s;
        e.reopen();
        EXPECT_EQ(e.run("rows_of t"), "rows: 300");
    }
    EXPECT_EQ(e.run("drop table t"), "ok");
}

// A statement couldn't be rolled back, so no record file is written until the next opening.
TEST(broken_disk, a_file_that_is_half_changed_is_the_reason) {
    const other_size spills("undo entries gathered", 200);
    engine e;
    for (const char* s : {"create table u (a i32())", "create table t (a i32(true), b i32())",
                          "insert into t (a, b) select seq(300) as a, seq(300) as b"})
        ASSERT_EQ(e.run(s), "ok");
    const std::string broken = "qdb/t/a.dt: can't be used until the database is opened again.";
    std::string said;
    for (u64 n = 1; n < 1000 && said.find(broken) == std::string::npos; ++n) {
        e.reopen();
        EXPECT_EQ(e.run("insert into u (a) values (" + std::to_string(n) + ")"), "ok");
        const call_fails_at one(call::read, n);
        // The last row is refused.
        said = e.run("insert into t (a, b) select a, 599 - b - (b == 299) * 300 from t");
    }
    EXPECT_EQ(e.run("alter table t add c i8(true)"),
              "refused \"a damaged file keeps rows from being found.\"");
    for (const char* s : {"drop table u", "truncate table u", "alter table u rename a b",
                          "load s path = \"s.sql\""})
        EXPECT_EQ(e.run(s),
                  "refused \"qdb/meta.undo.log: a file can't be used, open the database again.\"")
            << s;
    e.reopen();
    EXPECT_EQ(e.run("rows_of t") + e.faults(), "rows: 300");
}

TEST(broken_disk, the_file_that_cant_be_read_is_named) {
    engine e;
    for (const char* s : {"create table t (a i32())", "insert into t (a) select seq(300) as a"})
        ASSERT_EQ(e.run(s), "ok");
    for (const char* s : {"select max(a) from t", "select max(a) + 1 as b from t"}) {
        e.reopen();
        const call_fails_at one(call::read, 1);
        EXPECT_EQ(e.run(s), "refused \"qdb/t/a.ix: Input/output error.\" \"qdb/t/a.ix: damaged.\"");
    }
}

// The length of files may be limited (ulimit).
TEST(full_disk, a_file_at_its_limit_is_a_failed_write) {
    kill_at(~u64{0}, [] {
        engine e;
        ASSERT_EQ(e.run("create table t (a i32())"), "ok");
        const rlimit longest = {2 << 20, 2 << 20};
        ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &longest), 0);
        int rows = 0;
        // The journal is the first file that can't grow, and makes room for itself.
        while (fill(e, rows) || fill(e, rows)) {
        }
        EXPECT_GT(rows, 30000);
        EXPECT_EQ(e.run("rows_of t"), "rows: " + std::to_string(rows));
        EXPECT_EQ(e.faults(), "");
    });
}

}  // namespace
}  // namespace vor::db::sql
