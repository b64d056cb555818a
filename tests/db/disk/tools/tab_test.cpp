#include "db/disk/tab.h"

#include <gtest/gtest.h>

#include "db/disk/tables.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

TEST(tab_tools, finds_ids_that_are_in_one_list_only) {
    const struct {
        id_list a, b;
        const char* out;
    } cases[] = {
        {ids({1, 3, 5}), ids({2, 3, 6}), "1 2 5 6"},
        {ids({5, 1, 3}), ids({6, 3, 2}), "1 2 5 6"},
        {ids({4, 4, 7}), ids({7, 4}), "4"},
        {ids({2, 1}), ids({1, 2}), ""},
        {ids({}), ids({9, 3}), "9 3"},
        {ids({9, 3}), ids({}), "9 3"},
    };
    for (const auto& c : cases) {
        id_list a = c.a, b = c.b, out;
        tab::id_sym_diff(a, b, out, false);
        EXPECT_EQ(show(out), c.out);
    }
}

TEST(tab_tools, selects_updates_and_lets_go) {
    const temp_dir dir;
    {
        db base(dir / "qdb");
        tab& table = *make_table(base, "t", "a i32 b string08! d date");
        for (const char* row : {"1 x 2024-01-01", "2 y 2024-01-02", "3 z 2024-01-03"})
            ASSERT_TRUE(insert(table, row));
        table.cache("d", 1);
        table.cache("none", 1);

        adt::vector<val> values;
        values.push_back(val(7));
        EXPECT_TRUE(table.update(words("a"), values, ids({1, 3})));
        EXPECT_FALSE(table.update(words("a b"), values, ids({1})));
        dataset out;
        EXPECT_TRUE(table.select(words("b a"), "a", op_type::eq, val(7), {}, out));
        EXPECT_EQ(out.rows(), 2u);
        EXPECT_EQ(str(val::as_str(out.at(1, 0))), "z");
        EXPECT_FALSE(table.select(words("b"), "a", op_type::eq, val(8), {}, out));

        table.clear();
        EXPECT_EQ(table.cols(), 0u);
        EXPECT_FALSE(add_columns(table, "a i32"));
        EXPECT_FALSE(insert(table, ""));
        EXPECT_FALSE(base.backup(dir / "without_it", false));
    }
    db base(dir / "qdb");
    EXPECT_EQ(show(*base.tab_of("t")), "1:7,x,2024-01-01 2:2,y,2024-01-02 3:7,z,2024-01-03");
}

}  // namespace
}  // namespace vor::db::disk
