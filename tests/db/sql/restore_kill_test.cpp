// A restore that is killed or runs out of disk leaves the old database or the restored one, and the
// load of a script its table or none.

#include "engine.h"
#include "kill_at.h"

namespace vor::db::sql {
namespace {

namespace fs = std::filesystem;

constexpr const char* old = "other 1:5\n";

struct change {
    const char* statement;
    const char* result;
};
constexpr change restore{"restore path = \"b.gz\"", "t 1:1 2:2\n"};
constexpr change load{"load t path = \"t.sql\"", "other 1:5\nt 1:1 2:2\n"};

class restore_kill : public testing::Test {
protected:
    // Fills the working directory with a database, the backup of another one and a table's script.
    void fresh_copy() {
        for (const auto& entry : fs::directory_iterator(".")) fs::remove_all(entry.path());
        fs::copy("../made", ".", fs::copy_options::recursive);
    }

    void SetUp() override {
        for (const char* statement :
             {"create table t (a i8())", "insert into t (a) values (1), (2)",
              "backup path = \"b.gz\"", "save t path = \"t.sql\"", "drop table t",
              "create table other (a i8())", "insert into other (a) values (5)"})
            ASSERT_EQ(e.run(statement), "ok") << statement;
        e.close();
        fs::create_directory("made");
        for (const char* name : {"qdb", "b.gz", "t.sql"})
            fs::rename(name, std::string("made/") + name);
        fs::create_directory("work");
        fs::current_path("work");
    }

    void kill_everywhere(const change& c);
    void fill_disk_everywhere(const change& c);
    void fail_calls_everywhere(const change& c);

    engine e;
};

void restore_kill::kill_everywhere(const change& c) {
    fresh_copy();
    const auto change = [&] {
        e.open();
        EXPECT_EQ(e.run(c.statement), "ok");
        ++finished_steps();
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE("killed at change " + std::to_string(n));
        e.open();
        for (const auto& entry : fs::directory_iterator("."))
            EXPECT_TRUE(fs::exists("../made" / entry.path().filename())) << entry;
        for (const char* temporary : {"qdb/meta.temp", "qdb/meta.restored"})
            EXPECT_FALSE(fs::exists(temporary));
        const std::string now = e.tables();
        EXPECT_TRUE(now == c.result || (now == old && !finished_steps())) << now;
        if (now == old) {  // what is left of it isn't in the way
            EXPECT_EQ(e.run(c.statement), "ok");
            EXPECT_EQ(e.tables() + e.faults(), c.result);
        }
        e.close();
    };
    at_every_kill(fs::current_path(), change, check);
}

TEST_F(restore_kill, leaves_one_of_both) {
    kill_everywhere(restore);
}

TEST_F(restore_kill, loads_a_table_or_none) {
    kill_everywhere(load);
}

void restore_kill::fill_disk_everywhere(const change& c) {
    bool full = true;
    for (u64 n = 1; full; ++n) {
        SCOPED_TRACE("disk full at write " + std::to_string(n));
        fresh_copy();
        e.open();
        std::string answer;
        {
            const disk_full_at write(n);
            answer = e.run(c.statement);
            full = write.was_reached();
        }
        const std::string expected = answer == "ok" ? c.result : old;
        EXPECT_EQ(e.tables(), expected) << answer;
        e.reopen();
        EXPECT_EQ(e.tables() + e.faults(), expected) << answer;
        e.close();
        if (HasFailure()) return;
    }
}

// Done or refused, the outcome is visible at once and after the next opening.
void restore_kill::fail_calls_everywhere(const change& c) {
    static call kind;
    static u64 n;
    static bool failed;
    const auto one_fails = [](const engine::work& execute) {
        const call_fails_at one(kind, n);
        execute();
        failed = one.was_reached();
    };
    for (const call which : {call::open, call::read, call::write, call::sync, call::rename,
                             call::remove, call::request_memory, call::measure}) {
        kind = which;
        failed = true;
        for (n = 1; failed && !HasFailure(); n += 1 + n / 64) {
            SCOPED_TRACE("call " + std::to_string(n) + " of kind " + std::to_string(int(which)));
            fresh_copy();
            e.open();
            const std::string answer = e.run(c.statement, one_fails);
            const std::string expected = answer.substr(0, 2) == "ok" ? c.result : old;
            EXPECT_EQ(e.tables(), expected) << answer;
            EXPECT_EQ(answer.find("script is empty"), answer.npos);
            bool others_can_open = true;
            printed_by([&] { others_can_open = disk::db("qdb").is_open(); });
            EXPECT_FALSE(others_can_open);
            e.reopen();
            EXPECT_EQ(e.tables() + e.faults(), expected) << answer;
            e.close();
        }
    }
}

TEST_F(restore_kill, one_failed_call) {
    fail_calls_everywhere(restore);
}

TEST_F(restore_kill, one_failed_call_in_a_load) {
    for (const bool is_long : {false, true}) {
        set_sizes({"script in memory"}, is_long);
        fail_calls_everywhere(load);
    }
    set_sizes({"script in memory"}, false);
}

TEST_F(restore_kill, an_old_table_that_cant_be_moved) {
    const immovable other("qdb/other");
    fresh_copy();
    e.open();
    EXPECT_EQ(e.run(restore.statement), "ok");
    e.reopen();
    EXPECT_EQ(e.tables() + e.faults(), restore.result);
}

TEST_F(restore_kill, full_disk) {
    fill_disk_everywhere(restore);
}

TEST_F(restore_kill, full_disk_for_a_load) {
    fill_disk_everywhere(load);
}

}  // namespace
}  // namespace vor::db::sql
