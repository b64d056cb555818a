// "all_each on distinct" finds its rows, and their number, by an index or among the first rows.
// They must be those that remain when all rows are compared, which is the case after a condition
// and a step that every row passes.

#include <random>

#include "engine.h"

namespace vor::db::sql {
namespace {

std::string compared(const std::string& select) {
    return replace(select, " from t ", " from t where first 999 adj on 1 == 1 ");
}

TEST(distinct_rows, are_those_that_a_comparison_leaves) {
    constexpr const char* columns =
        "one u32! mapped u16# i08 i08 i16 i16 i32 i32 i64 i64 u08 u08 u16 u16 u32 u32 u64 u64 "
        "float float double double string04 string04 string08 string08 string16 string16 "
        "string32 string32 string64 string64 string128 string128 string256 string256 date date "
        "time time datetime datetime";
    engine e;
    tab* const t = disk::make_table(*e.database, "t", columns);
    ASSERT_TRUE(t);
    disk::name_list names;
    t->fields_name(names);
    const auto check = [&] {
        for (const xstring& name : names)
            for (const std::string& select :
                 {"select " + str(name) + " from t all_each on distinct",
                  "select i32, " + str(name) + " from t all_each on distinct first 3",
                  "select count_unique(" + str(name) + ") as n from t ",
                  "select * from t group count(one) as n by " + str(name)})
                EXPECT_EQ(e.run(select), e.run(compared(select))) << select;
    };
    set_sizes({"tried"}, true);
    check();

    std::mt19937 random(3);
    for (int row = 0; row < 90; ++row) {
        std::string cells;
        for (const xstring& name : names) {
            const std::string n = std::to_string(random() % (row % 2 ? 9 : 3));
            const std::string type = str(name);
            cells += cells.empty() ? "" : " ";
            cells += type == "one" || type == "mapped"     ? std::to_string(row * 7 % 90)
                     : type == "date"                      ? "2024-01-1" + n
                     : type == "time"                      ? "10:00:0" + n
                     : type == "datetime"                  ? "2024-01-1" + n + "T10:00:00"
                     : type == "double" || type == "float" ? (n == "0"   ? "-0.0"
                                                              : n == "1" ? "0"
                                                                         : n)
                                                           : n;
        }
        ASSERT_TRUE(disk::insert(*t, cells)) << cells;
    }
    check();
    for (const char* change :
         {"delete from t where one in (1, 2, 3, 50)", "update t set i32 = 1, string16 = \"5\"",
          "update t set double = sqrt(-1.0), float = sqrt(-1.0) where one > 70"}) {
        ASSERT_EQ(e.run(change), "ok");
        check();
    }
    set_sizes({"tried"}, false);
}

TEST(distinct_rows, are_what_the_rest_of_a_select_works_on) {
    engine e;
    for (const char* s : {"create table t (a i32(true))", "create table u (b i32(true))",
                          "insert into t (a) values (5), (3), (5), (9), (3), (1)",
                          "insert into u (b) values (3), (4)"})
        ASSERT_EQ(e.run(s), "ok");
    const struct {
        const char* select;
        const char* answer;
    } cases[] = {
        {"select a from t all_each on distinct", "a: 5; 3; 9; 1"},
        {"select * from t all_each on distinct", "a: 5; 3; 9; 1"},
        {"select a as x from t all_each on distinct all_each on distinct", "x: 5; 3; 9; 1"},
        {"select a from t all_each on distinct first 2 order by a asc", "a: 3; 5"},
        {"select a from t all_each on distinct group count(a) as n by a",
         "a|n: 1|1; 3|1; 5|1; 9|1"},
        {"select a from t all_each on distinct union (select a from t ) last 7",
         "a: 1; 5; 3; 5; 9; 3; 1"},
        {"select a from t first 3 all_each on distinct", "a: 5; 3"},
        {"select a, a as b from t all_each on distinct first 1", "a|b: 5|5"},
        {"select a + 0 as a from t all_each on distinct", "a: 5; 3; 9; 1"},
        {"select a from t all_each on a > _a", "a: 5; 9"},
        {"select b from u exists (select b from t all_each on distinct inner on b == 4)", "b: 4"},
        {"select count(a) as n from t all_each on distinct", "n: 6"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(e.run(c.select), c.answer) << c.select;
        EXPECT_EQ(e.run(compared(c.select)), c.answer) << c.select;
    }
}

// Skipping to the next value reads a node on each level of the tree, each perhaps in a new frame.
TEST(distinct_rows, are_found_in_little_memory) {
    set_sizes({"bytes of all frames"}, true);
    engine e;
    e.run("create table t (a string256(true))");
    ASSERT_EQ(e.run("insert into t (a) select x2str256(seq(20000) * 7919 % 6666) as a"), "ok");
    EXPECT_EQ(e.run("select count_unique(a) as n from t"), "n: 6666");
}

}  // namespace
}  // namespace vor::db::sql
