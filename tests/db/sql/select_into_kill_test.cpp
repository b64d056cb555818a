// A table made by a select is there whole or not at all, whatever write its process is killed at.

#include "engine.h"
#include "kill_at.h"

namespace vor::db::sql {
namespace {

TEST(select_into, makes_a_whole_table_or_none) {
    engine e;
    ASSERT_EQ(e.run("create table t (a i32(), s string8(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (a, s) values (1, \"a\"), (2, \"b\")"), "ok");
    const std::string before = e.tables();
    e.close();
    const auto change = [&] {
        e.open();
        e.run("select a * 2 as b, s into n from t");
        finished_steps() = 1;
        e.close();
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE(n);
        e.open();
        const std::string after = "n 1:2,a 2:4,b\n" + before;
        const std::string found = e.tables();
        EXPECT_TRUE(found == after || (found == before && !finished_steps())) << found;
        EXPECT_EQ(e.faults(), "");
        e.close();
    };
    at_every_kill(std::filesystem::current_path(), change, check);
}

}  // namespace
}  // namespace vor::db::sql
