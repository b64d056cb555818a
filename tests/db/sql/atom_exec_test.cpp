// Random blocks whose last statement fails leave nothing behind.

#include <random>

#include "engine.h"

namespace vor::db::sql {
namespace {

std::string last_ids(const engine& e) {
    return std::to_string(e.database->tab_of("t")->now_id()) + ' ' +
           std::to_string(e.database->tab_of("u")->now_id());
}

TEST(atom_exec, takes_everything_back_when_its_last_statement_fails) {
    engine e;
    ASSERT_EQ(e.run("create table t (k u32(), v i32(true), s string8(true))"), "ok");
    ASSERT_EQ(e.run("create table u (k u32(), v i32(true), s string8(true))"), "ok");

    std::mt19937 random(3);
    const auto number = [&](int n) { return std::to_string(random() % unsigned(n)); };
    const auto change = [&] {
        const std::string table = random() % 2 ? "t" : "u", other = table == "t" ? "u" : "t";
        const std::string where = " where v " + std::string(random() % 2 ? "<" : ">=") + number(20);
        switch (random() % 6) {
            case 0:
                return "delete from " + table + where;
            case 1:
                return "update " + table + " set v = " + number(20) + ", s += \"x\"" + where;
            case 2:
                return "update " + table + " set k = k + 100000, v -= 1 where last " + number(5);
            case 3:
                return "insert into " + table + " (s, v, k) select s, v, k + " + number(1000000) +
                       " from " + other + " where first " + number(8);
            default:
                return "insert into " + table + " (k, v, s) values (" + number(1000000000) + ", " +
                       number(20) + ", \"a\"), (" + number(1000000000) + ", 1, \"b\")";
        }
    };
    int undone = 0;
    for (int round = 0; round < 400; ++round) {
        std::string block = "atom_exec ";
        for (int i = 0; i < 6; ++i) block += change() + "; ";
        const std::string before = e.tables() + last_ids(e);
        if (e.run(block + "insert into t (k, v, s) values (1, 1, 1 / 0); commit") ==
            "refused \"the field named s takes no NULL.\"")
            ++undone;
        ASSERT_EQ(e.tables() + last_ids(e), before) << block;
        e.run(change());
    }
    EXPECT_EQ(undone, 400);
    EXPECT_EQ(e.faults(), "");
    EXPECT_GT(e.database->tab_of("t")->rows() + e.database->tab_of("u")->rows(), 0ul);
}

}  // namespace
}  // namespace vor::db::sql
