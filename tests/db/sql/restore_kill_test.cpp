// A restore that is killed or runs out of disk leaves the old database or the restored one.

#include "engine.h"
#include "kill_at.h"

namespace vor::db::sql {
namespace {

namespace fs = std::filesystem;

constexpr const char* restored = "t 1:1 2:2\n";
constexpr const char* old = "other 1:5\n";

class restore_kill : public testing::Test {
protected:
    // In the working directory: a database, the backup of another one, and what a killed restore
    // left there.
    void fresh_copy() {
        for (const auto& entry : fs::directory_iterator(".")) fs::remove_all(entry.path());
        fs::copy("../made", ".", fs::copy_options::recursive);
    }

    void SetUp() override {
        for (const char* statement :
             {"create table t (a i8())", "insert into t (a) values (1), (2)",
              "backup path = \"b.gz\"", "drop table t", "create table other (a i8())",
              "insert into other (a) values (5)"})
            ASSERT_EQ(e.run(statement), "ok") << statement;
        e.close();
        fs::create_directory("made");
        for (const char* name : {"qdb", "b.gz"}) fs::rename(name, std::string("made/") + name);
        fs::create_directory("work");
        fs::current_path("work");
    }

    void restore_everywhere();

    engine e;
};

void restore_kill::restore_everywhere() {
    bool killed = true;
    for (u64 n = 1; killed; ++n) {
        SCOPED_TRACE("killed at change " + std::to_string(n));
        fresh_copy();
        killed = kill_at(n, [&] {
            e.open();
            EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
            ++finished_steps();
        });
        for (const auto& entry : fs::directory_iterator("."))
            if (entry.is_regular_file() && entry.path().filename() != "b.gz") fs::remove(entry);
        e.open();
        const std::string now = e.tables();
        EXPECT_TRUE(now == restored || (now == old && !finished_steps())) << now;
        if (n % 8 == 0 || finished_steps()) {  // what is left of it is in nobody's way
            EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
            EXPECT_EQ(e.tables() + e.faults(), restored);
        }
        e.close();
        if (HasFailure()) return;
    }
}

TEST_F(restore_kill, leaves_one_of_both) {
    restore_everywhere();
}

TEST_F(restore_kill, where_directories_change_places_in_three_steps) {
    const no_exchange plain_renames;
    restore_everywhere();
}

TEST_F(restore_kill, full_disk) {
    bool full = true;
    for (u64 n = 1; full; ++n) {
        SCOPED_TRACE("disk full at write " + std::to_string(n));
        fresh_copy();
        e.open();
        std::string answer;
        {
            const disk_full_at write(n);
            answer = e.run("restore path = \"b.gz\"");
            full = write.was_reached();
        }
        const std::string expected = answer == "ok" ? restored : old;
        EXPECT_EQ(e.tables(), expected) << answer;
        e.reopen();
        EXPECT_EQ(e.tables() + e.faults(), expected) << answer;
        e.close();
        if (HasFailure()) return;
    }
}

}  // namespace
}  // namespace vor::db::sql
