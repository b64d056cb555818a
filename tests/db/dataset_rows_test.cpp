// Order, positions, groups and joins of result sets.

#include <gtest/gtest.h>

#include <cmath>

#include "db/sets.h"

using namespace vor::db::disk;
using vor::adt::vector;

namespace {

vector<xstring> names(std::initializer_list<const char*> list) {
    vector<xstring> out;
    for (const char* name : list) out.push_back(name);
    return out;
}

// Ties, NULL and NaN.
dataset mixed() {
    return table({"k", "v"}, {{val(2), str("a")},
                              {val(), str("b")},
                              {val(1), str("c")},
                              {val(std::nan("")), str("d")},
                              {val(2), str("e")},
                              {val(), str("f")},
                              {val(-1.5), str("g")}});
}

// The row ids in order.
std::string ids(const dataset& set) {
    std::string out;
    for (const dataset::row& line : set.lines) out += std::to_string(line.id);
    return out;
}

}  // namespace

TEST(dataset_rows, order_by) {
    const struct {
        std::initializer_list<const char*> keys;
        const char* ids;
    } cases[] = {
        {{"k"}, "6273514"},       // NULL, -1.5, 1, 2, NaN; ties reversed
        {{"k", "v"}, "2673154"},  // the second key decides ties
        {{"v"}, "1234567"},      {{}, "7654321"}, {{"k", "no"}, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ids);
        dataset set = mixed();
        EXPECT_EQ(set.order_by(names(c.keys)), *c.ids != 0);
        EXPECT_EQ(ids(set), *c.ids ? c.ids : "1234567");
    }
    dataset empty = table({"k"}, {});
    EXPECT_TRUE(empty.order_by(names({"k"})));
}

// Every pair of values stands in the order that order<val> gives, whatever their types.
TEST(dataset_rows, order_of_all_kinds) {
    const val values[] = {
        val(),
        val(-std::numeric_limits<double>::infinity()),
        val(std::numeric_limits<i64>::min()),
        val(i64{-5}),
        val(-0.5f),
        val(0),
        val(1e-300),
        val(u64{1} << 53),
        val((u64{1} << 53) + 1),
        val((i64{1} << 53) + 2),
        val(std::numeric_limits<u64>::max()),
        val(std::nan("")),
        str(""),
        str("\x80"),
        str("abcdefg"),
        str("abcdefg\x80"),
        str("abcdefgh"),
        val(vor::date{2024, 3, 1}),
        val(vor::date{2024, 3, 2}),
        val(vor::time{1, 0, 0, 5}),
        val(vor::time{1, 0, 0, 6}),
        val(vor::date_time{{2024, 3, 1}, {1, 2, 3, 4}}),
        val(vor::date_time{{2024, 3, 1}, {1, 2, 3, 5}}),
    };
    for (u64 i = 0; i + 1 < std::size(values); ++i) {
        SCOPED_TRACE(i);
        dataset set = table({"k"}, {{values[i + 1]}, {values[i]}});
        ASSERT_TRUE(set.order_by(names({"k"})));
        EXPECT_EQ(ids(set), "21");
    }
}

TEST(dataset_rows, positions) {
    const struct {
        const char* what;
        void (*cut)(dataset&);
        const char* ids;
    } cases[] = {
        {"reverse", [](dataset& s) { s.reverse(); }, "7654321"},
        {"first 0", [](dataset& s) { s.first_k(0); }, ""},
        {"first 2", [](dataset& s) { s.first_k(2); }, "12"},
        {"first 8", [](dataset& s) { s.first_k(8); }, "1234567"},
        {"last 0", [](dataset& s) { s.last_k(0); }, ""},
        {"last 2", [](dataset& s) { s.last_k(2); }, "67"},
        {"nth 0", [](dataset& s) { s.nth(0); }, ""},
        {"nth 7", [](dataset& s) { s.nth(7); }, "7"},
        {"nth 8", [](dataset& s) { s.nth(8); }, ""},
        {"range 2 100", [](dataset& s) { s.range(2, 100); }, "234567"},
        {"range 3 3", [](dataset& s) { s.range(3, 3); }, "3"},
        {"range 3 2", [](dataset& s) { s.range(3, 2); }, ""},
        {"range 0 3", [](dataset& s) { s.range(0, 3); }, ""},
        {"range 8 9", [](dataset& s) { s.range(8, 9); }, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        dataset set = mixed();
        c.cut(set);
        EXPECT_EQ(ids(set), c.ids);
        EXPECT_EQ(set.cols(), 2u);
    }
    dataset shuffled = mixed();
    shuffled.shuffle();
    ASSERT_TRUE(shuffled.order_by(names({"v"})));
    EXPECT_EQ(ids(shuffled), "1234567");
}

TEST(dataset_rows, groups_and_distinct_rows) {
    dataset set = mixed();
    vector<u64> ends;
    ASSERT_TRUE(set.group_by(names({"k"}), ends));
    EXPECT_EQ(ids(set), "6273514");
    EXPECT_EQ(std::vector<u64>(ends.begin(), ends.end()), (std::vector<u64>{2, 3, 4, 6, 7}));
    EXPECT_FALSE(set.group_by(names({"no"}), ends));

    ASSERT_TRUE(set.unqiue_by(names({"k"})));
    EXPECT_EQ(ids(set), "27314");
}

TEST(dataset_rows, project) {
    const dataset set = table({"a", "b", "c"}, {{val(1), val(2), val(3)}});
    const struct {
        std::initializer_list<const char*> columns;
        bool except;
        const char* result;  // empty: refused
    } cases[] = {
        {{"c", "a"}, false, "a,c|1:1,3"}, {{"c", "c"}, false, "c|1:3"}, {{"c", "a"}, true, "b|1:2"},
        {{"a"}, true, "b,c|1:2,3"},       {{"a", "no"}, false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.result);
        dataset out = set;
        EXPECT_EQ(out.project(names(c.columns), c.except), *c.result != 0);
        EXPECT_EQ(show(out), *c.result ? c.result : show(set));
    }
}

TEST(dataset_rows, join_v_wants_the_same_types) {
    const dataset one = table({"a"}, {{val(i32{1})}});
    const dataset other = table({"b"}, {{val(i64{2})}});
    const dataset none = table({"c"}, {});

    dataset set = one;
    EXPECT_TRUE(set.join_v(one));
    EXPECT_TRUE(set.join_v(none));
    EXPECT_FALSE(set.join_v(other));
    EXPECT_FALSE(set.join_v(table({"a", "b"}, {})));
    EXPECT_EQ(show(set), "a|1:1|1:1");

    set = none;
    EXPECT_TRUE(set.join_v(other));
    EXPECT_EQ(show(set), "c|1:2");
}

TEST(dataset_rows, join_h) {
    const dataset left = table({"k", "x"}, {{val(i32{-1}), str("a")},
                                            {val(), str("b")},
                                            {val(i32{5}), str("c")},
                                            {val(i32{7}), str("d")},
                                            {val(i32{5}), str("e")}});
    const dataset right = table({"k", "y"}, {{val(u64{5}), str("first")},
                                             {val(), str("null")},
                                             {val(i64{-1}), str("minus")},
                                             {val(u64{5}), str("second")}});
    dataset set = left;
    ASSERT_TRUE(set.join_h("k", "k", right));
    EXPECT_EQ(show(set), "k,x,k,y|1:-1,a,-1,minus|3:5,c,5,first|5:5,e,5,first");

    set = left;
    EXPECT_FALSE(set.join_h("no", "k", right));
    EXPECT_FALSE(set.join_h("k", "no", right));
    EXPECT_EQ(show(set), show(left));
}
