#include "db/disk/tools/field_changes.h"

#include <gtest/gtest.h>

#include "db/disk/column_fixture.h"
#include "db/disk/commit_unit.h"
#include "db/disk/tables.h"

namespace vor::db::disk {
namespace {

using column = field<i32>;
constexpr u64 all_ones = ~u64{0};

struct change_case {
    const char* name;
    bool (*change)(column&);
    bool answer;
    std::vector<i32> left;  // the values of the rows 2, 5, 7 and 9; 0 for one that is gone
};

// Every case begins with these rows.
const std::map<u64, i32> rows = {{2, 5}, {5, 1}, {7, 9}, {9, 7}};

#define CALL(change) #change, [](column & c) { return c.change; }

void try_all(bool allow_repeat, const std::vector<change_case>& cases) {
    test_column<i32> col(allow_repeat);
    for (const change_case& c : cases) {
        SCOPED_TRACE(c.name);
        ASSERT_TRUE(col->clear());
        for (const auto& [id, v] : rows) ASSERT_TRUE(col->reinsert({id, v}));
        col->last_id = 9;
        EXPECT_EQ(c.change(*col.col), c.answer);
        std::map<u64, i32> left;
        u64 at = 0;
        for (const auto& [id, v] : rows)
            if (const i32 now = c.left[at++]) left[id] = now;
        EXPECT_EQ(col.rows(), left);
        EXPECT_EQ(col->last_id, 9u);
    }
}

TEST(field_changes, update_the_rows_that_are_selected) {
    try_all(true, {
                      {CALL(update_nth(2, 3)), true, {5, 3, 9, 7}},
                      {CALL(update_nth(0, 3)), false, {5, 1, 9, 7}},
                      {CALL(update_nth(5, 3)), false, {5, 1, 9, 7}},
                      {CALL(update_first(3)), true, {3, 1, 9, 7}},
                      {CALL(update_last(3)), true, {5, 1, 9, 3}},
                      {CALL(update_range(3, 8, 3)), true, {5, 1, 3, 3}},
                      {CALL(update_range(5, 8, 3)), false, {5, 1, 9, 7}},
                      {CALL(update_first_k(0, 3)), false, {5, 1, 9, 7}},
                      {CALL(update_last_k(2, 3)), true, {5, 1, 3, 3}},
                      {CALL(update_max(3)), true, {5, 1, 3, 7}},
                      {CALL(update_max_k(2, 3)), true, {5, 1, 3, 3}},
                      {CALL(update_min_k(0, 3)), true, {5, 1, 9, 7}},
                      {CALL(update_min_k(9, 3)), true, {3, 3, 3, 3}},
                      {CALL(update_gt(4, 8)), true, {8, 1, 8, 8}},
                      {CALL(update_eq(4, 8)), true, {5, 1, 9, 7}},
                      {CALL(update_btw_ltge(5, 9, 3)), true, {3, 1, 9, 3}},
                      {CALL(update_btw_legt(5, 9, 3)), true, {5, 1, 3, 3}},
                      {CALL(update_btw_lege(9, 5, 3)), true, {5, 1, 9, 7}},
                  });
}

// Rows change in the order of the selection. Changes made before a refusal stay.
TEST(field_changes, stop_at_a_value_that_a_unique_column_holds) {
    try_all(false, {
                       {CALL(update_gt(4, 6)), false, {6, 1, 9, 7}},
                       {CALL(update_gt(4, 9)), false, {5, 1, 9, 7}},
                       {CALL(update_max(9)), true, {5, 1, 9, 7}},
                       {CALL(update_max(1)), false, {5, 1, 9, 7}},
                   });
}

TEST(field_changes, delete_the_rows_that_are_selected) {
    for (const bool allow_repeat : {true, false}) {
        try_all(allow_repeat, {
                                  {CALL(delete_nth(2)), true, {5, 0, 9, 7}},
                                  {CALL(delete_nth(0)), false, {5, 1, 9, 7}},
                                  {CALL(delete_first()), true, {0, 1, 9, 7}},
                                  {CALL(delete_last()), true, {5, 1, 9, 0}},
                                  {CALL(delete_range(2, 3)), true, {5, 0, 0, 7}},
                                  {CALL(delete_range(5, 20)), false, {5, 1, 9, 7}},
                                  {CALL(delete_last_k(0)), false, {5, 1, 9, 7}},
                                  {CALL(delete_first_k(all_ones)), true, {0, 0, 0, 0}},
                                  {CALL(delete_max_k(2)), true, {5, 1, 0, 0}},
                                  {CALL(delete_max_k(0)), true, {5, 1, 9, 7}},
                                  {CALL(delete_min()), true, {5, 0, 9, 7}},
                                  {CALL(delete_lt(7)), true, {0, 0, 9, 7}},
                                  {CALL(delete_btw_ltgt(5, 9)), true, {5, 1, 9, 0}},
                              });
    }
}

TEST(field_changes, answer_for_an_empty_column) {
    test_column<i32> col(true);
    EXPECT_FALSE(col->update_first(1));
    EXPECT_FALSE(col->update_last_k(2, 1));
    EXPECT_FALSE(col->update_max(1));
    EXPECT_TRUE(col->update_ge(1, 2));
    EXPECT_TRUE(col->delete_first());
    EXPECT_TRUE(col->delete_last_k(2));
    EXPECT_FALSE(col->delete_last_k(0));
    EXPECT_FALSE(col->delete_nth(1));
    EXPECT_FALSE(col->delete_range(1, 2));
    EXPECT_FALSE(col->delete_min());
    EXPECT_TRUE(col->delete_le(1));
}

TEST(field_changes, belong_to_the_unit_of_the_caller) {
    const temp_dir dir;
    {
        db base(dir / "qdb");
        tab* table = make_table(base, "t", "a i32!");
        for (const char* row : {"1", "2", "3"}) ASSERT_TRUE(insert(*table, row));
    }
    for (const bool commit : {false, true}) {
        {
            db base(dir / "qdb");
            tab::row_target columns;
            ASSERT_TRUE(base.tab_of("t")->resolve(words("a"), columns));
            commit_unit unit(base);
            unit.join(*columns[0]);
            auto& a = static_cast<column&>(*columns[0]->field);
            EXPECT_TRUE(a.update_last(9));
            EXPECT_FALSE(a.update_first_k(2, 8));
            EXPECT_TRUE(!commit || unit.commit());
        }
        db base(dir / "qdb");
        EXPECT_EQ(show(*base.tab_of("t")), commit ? "1:8 2:2 3:9" : "1:1 2:2 3:3");
        EXPECT_EQ(faults(*base.tab_of("t")), "");
    }
}

TEST(field_changes, take_values_of_any_type) {
    test_column<fs_str<256>> col(true);
    const std::string a(255, 'a'), b(200, 'b');
    for (const std::string& s : {a, b, a}) ASSERT_TRUE(col->insert({s.data(), s.size()}));
    EXPECT_TRUE(col->update_eq({a.data(), a.size()}, {"c", 1}));
    EXPECT_TRUE(col->delete_min_k(1));
    EXPECT_EQ(col.rows().size(), 2u);
    EXPECT_TRUE(col->delete_btw_lege({"c", 1}, {"c", 1}));
    EXPECT_EQ(col->size(), 0u);
}

}  // namespace
}  // namespace vor::db::disk
