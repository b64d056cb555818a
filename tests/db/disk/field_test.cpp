#include "db/disk/field.h"

#include <gtest/gtest.h>

#include <map>

#include "db/disk/column_fixture.h"

namespace {

using namespace vor::db::disk;
using rows_t = std::map<u64, i32>;
using entry = vor::db::field_sv<i32>;

TEST(field, hands_out_row_ids_without_gaps) {
    test_column<i32> col(false);
    EXPECT_TRUE(col->insert(7));
    EXPECT_FALSE(col->insert(7));  // refused, and costs no id
    EXPECT_TRUE(col->insert(8));
    EXPECT_TRUE(col->insert(9));
    EXPECT_EQ(col.rows(), (rows_t{{1, 7}, {2, 8}, {3, 9}}));

    // The id of a deleted row isn't reused while the column stays open, not even after the next
    // insert is undone.
    EXPECT_TRUE(col->delete_by_id(3));
    EXPECT_TRUE(col->insert(10));
    EXPECT_EQ(col->last_id, 4u);
    EXPECT_TRUE(col->undo_insert());
    EXPECT_EQ(col->last_id, 3u);
    EXPECT_EQ(col.rows(), (rows_t{{1, 7}, {2, 8}}));

    col.open();
    EXPECT_EQ(col->last_id, 2u);
    EXPECT_TRUE(col->reinsert({9, 1}));
    EXPECT_TRUE(col->insert(2));
    EXPECT_EQ(col.rows(), (rows_t{{1, 7}, {2, 8}, {9, 1}, {10, 2}}));
}

TEST(field, updates_a_row_in_both_trees_or_in_none) {
    test_column<i32> col(false);
    for (i32 v : {10, 20, 30}) ASSERT_TRUE(col->insert(v));
    EXPECT_FALSE(col->update(1, 20));
    EXPECT_FALSE(col->update(4, 40));
    EXPECT_TRUE(col->update(2, 20));
    EXPECT_EQ(col.rows(), (rows_t{{1, 10}, {2, 20}, {3, 30}}));
    EXPECT_TRUE(col->update(1, 40));
    EXPECT_TRUE(col->update(2, 10));
    EXPECT_EQ(col.rows(), (rows_t{{1, 40}, {2, 10}, {3, 30}}));
}

TEST(field, deletes_a_row_that_the_index_lacks) {
    test_column<i32> col(false);
    ASSERT_TRUE(col->insert(5));
    ASSERT_TRUE(col->insert(6));
    auto& idx = col->by_value();
    ASSERT_TRUE(idx.delete_eq({1, 5}));
    ASSERT_TRUE(idx.update_eq({2, 6}, {2, 5}));  // the entry for row 1's value names row 2
    EXPECT_TRUE(col->delete_by_id(1));
    EXPECT_EQ(col->size(), 1u);
    entry left;
    EXPECT_TRUE(idx.select_min(left));
    EXPECT_EQ(left.row_id, 2u);
}

TEST(field, makes_a_lost_tree_from_the_other) {
    test_column<i32> col(false);
    for (i32 v : {3, 1, 9, 2}) ASSERT_TRUE(col->insert(v));
    ASSERT_TRUE(col->delete_by_id(3));
    for (const char* lost : {"/c.ix", "/c.dt"}) {
        SCOPED_TRACE(lost);
        col.col.reset();
        std::filesystem::remove(col.dir.path + lost);
        col.open();
        EXPECT_EQ(col.rows(), (rows_t{{1, 3}, {2, 1}, {4, 2}}));
        EXPECT_EQ(col->last_id, 4u);
    }
}

TEST(field, goes_on_after_it_was_cleared) {
    test_column<i32> col(false);
    for (i32 v : {3, 1, 2}) ASSERT_TRUE(col->insert(v));
    EXPECT_TRUE(col->clear());
    EXPECT_EQ(col.rows(), rows_t());
    EXPECT_TRUE(col->insert(1));
    EXPECT_EQ(col.rows(), (rows_t{{4, 1}}));
}

TEST(field, refuses_what_it_cannot_open) {
    test_column<i32> col(false);
    EXPECT_FALSE(field<i32>::open(*col.log, col.dir / "missing/d", {}, 20));
}

TEST(field, selects_by_position) {
    test_column<i32> col(true);
    vor::adt::vector<u64> ids;
    ids.push_back(77);
    EXPECT_FALSE(col->select_all(ids));
    EXPECT_FALSE(col->select_last(ids));
    EXPECT_TRUE(col->select_first_k(3, ids));
    EXPECT_FALSE(col->select_last_k(0, ids));

    for (i32 v = 1; v <= 7; ++v) ASSERT_TRUE(col->insert(v));
    for (u64 id : {3, 4, 6}) ASSERT_TRUE(col->delete_by_id(id));
    constexpr u64 all_ones = ~u64{0};
    const struct {
        u64 a, b;
        std::vector<u64> ids;
    } ranges[] = {
        {2, 3, {2, 5}},       {2, all_ones, {2, 5, 7}},
        {4, 4, {7}},          {0, 3, {}},
        {5, 9, {}},           {3, 2, {}},
        {1, 4, {1, 2, 5, 7}}, {all_ones, all_ones, {}},
    };
    for (const auto& r : ranges) {
        SCOPED_TRACE(testing::Message() << r.a << " to " << r.b);
        ids.resize(0);
        EXPECT_EQ(col->select_range(r.a, r.b, ids), !r.ids.empty());
        EXPECT_EQ(std::vector<u64>(ids.begin(), ids.end()), r.ids);
    }
    EXPECT_TRUE(col->select_last_k(2, ids));
    EXPECT_EQ(std::vector<u64>(ids.begin(), ids.end()), (std::vector<u64>{5, 7}));
    EXPECT_TRUE(col->select_last_k(all_ones, ids));
    EXPECT_EQ(ids.size, 4u);
}

TEST(field, reads_many_rows_in_one_walk) {
    test_column<i32> col(true);
    for (i32 v = 1; v <= 9; ++v) ASSERT_TRUE(col->insert(v * 10));
    for (const bool dense : {true, false}) {
        SCOPED_TRACE(dense);
        if (!dense) {
            ASSERT_TRUE(col->delete_by_id(4));
        }
        row_order wanted;
        for (u64 id : {0, 1, 2, 3, 5, 5, 8, 9, 10, 11}) wanted.push_back({id, wanted.size});
        std::vector<i32> got(wanted.size);
        const u64 found = col->select_by_id_continous(wanted, [&](u64 at, i32 v) { got[at] = v; });
        EXPECT_EQ(found, 7u);
        EXPECT_EQ(got, (std::vector<i32>{0, 10, 20, 30, 50, 50, 80, 90, 0, 0}));
    }
}

TEST(field, reads_rows_that_were_found_before_as_they_are_now) {
    test_column<i32> col(true);
    for (const i32 v : {5, 6, 5}) ASSERT_TRUE(col->insert(v));
    field<i32>::id_list found;
    const auto find = [&](i32 value) {
        const val v(value);
        col->select_few({&v, &v}, {}, found);
    };
    const auto cells = [&] {
        std::vector<i32> all(found.size);
        col->select_by_id_continous(in_order(found), [&](u64 at, i32 v) { all[at] = v; });
        return all;
    };
    find(5);
    EXPECT_EQ(cells(), (std::vector<i32>{5, 5}));
    ASSERT_TRUE(col->update(3, 7));
    EXPECT_EQ(cells(), (std::vector<i32>{5, 7}));

    auto &rows = col->store(), &idx = *col->by_value().store();
    rows.begin_op();
    idx.begin_op();
    ASSERT_TRUE(col->update(3, 8));
    find(8);
    EXPECT_EQ(cells(), std::vector<i32>{8});
    rows.drop();
    idx.drop();
    EXPECT_EQ(cells(), std::vector<i32>{7});
}

TEST(field, tells_where_rows_lie_whose_values_count_up) {
    test_column<i32> col(true);
    const auto rows_between = [&](i32 from, i32 to) {
        const val lo(from), hi(to);
        row_stretch found;
        if (!col->find_stretch({&lo, &hi}, true, found)) return std::string("anywhere");
        if (found.first > found.last) return std::string("nowhere");
        return std::to_string(found.first) + " to " + std::to_string(found.last);
    };
    for (i32 v = 10; v <= 100; v += 10) ASSERT_TRUE(col->insert(v));
    EXPECT_EQ(rows_between(55, 80), "6 to 8");
    for (const i32 v : {30, 110, 60, 120}) ASSERT_TRUE(col->insert(v));  // 30 and 60 are strays
    EXPECT_EQ(rows_between(70, 115), "7 to 12");
    EXPECT_EQ(rows_between(25, 35), "3 to 11");
    EXPECT_EQ(rows_between(121, 999), "nowhere");
    ASSERT_TRUE(col->delete_by_id(6));  // the first of the two rows with 60
    EXPECT_EQ(rows_between(55, 65), "13 to 13");
    ASSERT_TRUE(col->update(13, 130));
    EXPECT_EQ(rows_between(115, 125), "14 to 14");
    EXPECT_EQ(rows_between(125, 135), "13 to 13");
    for (i32 v = 100; v > 80; --v) ASSERT_TRUE(col->insert(v));
    EXPECT_EQ(rows_between(10, 20), "anywhere");
}

// What an index holds after each call, as {row id, value}.
TEST(idx_t, keeps_to_its_keys) {
    using entries = std::vector<std::pair<u64, i32>>;
    const struct {
        const char* call;
        bool (*f)(vor::db::index<i32>&);
        bool unique_answer;
        entries unique;
        bool repeat_answer;
        entries repeat;
    } steps[] = {
        {"delete from nothing",
         [](auto& i) {
             return i.delete_eq({5, 42});
         },
         false,
         {},
         false,
         {}},
        {"insert",
         [](auto& i) {
             return i.insert({5, 42});
         },
         true,
         {{5, 42}},
         true,
         {{5, 42}}},
        {"insert the same",
         [](auto& i) {
             return i.insert({5, 42});
         },
         false,
         {{5, 42}},
         false,
         {{5, 42}}},
        {"insert the value",
         [](auto& i) {
             return i.insert({6, 42});
         },
         false,
         {{5, 42}},
         true,
         {{5, 42}, {6, 42}}},
        {"delete by another row",
         [](auto& i) {
             return i.delete_eq({9, 42});
         },
         true,
         {},
         false,
         {{5, 42}, {6, 42}}},
        {"insert lower",
         [](auto& i) {
             return i.insert({1, 10});
         },
         true,
         {{1, 10}},
         true,
         {{1, 10}, {5, 42}, {6, 42}}},
        {"insert between",
         [](auto& i) {
             return i.insert({2, 20});
         },
         true,
         {{1, 10}, {2, 20}},
         true,
         {{1, 10}, {2, 20}, {5, 42}, {6, 42}}},
        {"update to a taken value",
         [](auto& i) {
             return i.update_eq({1, 10}, {1, 20});
         },
         false,
         {{1, 10}, {2, 20}},
         true,
         {{1, 20}, {2, 20}, {5, 42}, {6, 42}}},
        {"update an absent entry",
         [](auto& i) {
             return i.update_eq({7, 7}, {7, 8});
         },
         false,
         {{1, 10}, {2, 20}},
         false,
         {{1, 20}, {2, 20}, {5, 42}, {6, 42}}},
        {"update to the same",
         [](auto& i) {
             return i.update_eq({2, 20}, {2, 20});
         },
         true,
         {{1, 10}, {2, 20}},
         true,
         {{1, 20}, {2, 20}, {5, 42}, {6, 42}}},
        {"clear", [](auto& i) { return i.clear(); }, true, {}, true, {}},
    };
    for (const bool unique : {true, false}) {
        test_column<i32> col(!unique);
        auto& idx = col->by_value();
        EXPECT_EQ(idx.is_unique(), unique);
        for (const auto& step : steps) {
            SCOPED_TRACE(testing::Message() << step.call << (unique ? ", unique" : ", repeats"));
            EXPECT_EQ(step.f(idx), unique ? step.unique_answer : step.repeat_answer);
            vor::adt::vector<entry> found;
            idx.entries({}, idx.no_limit, false, found);
            entries got;
            for (const entry& e : found) got.push_back({e.row_id, e.value});
            EXPECT_EQ(got, unique ? step.unique : step.repeat);
        }
    }
}

}  // namespace
