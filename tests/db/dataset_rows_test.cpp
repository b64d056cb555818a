// Order, positions, groups and joins of result sets.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "db/sets.h"
#include "db/val_sort.h"
#include "util/process.h"

using namespace vor::db::disk;
using vor::adt::vector;

namespace {

vector<u64> list(std::initializer_list<u64> indexes) {
    vector<u64> out;
    for (const u64 index : indexes) out.push_back(index);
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
        std::initializer_list<u64> keys;
        const char* ids;
    } cases[] = {
        {{0}, "6273514"},     // NULL, -1.5, 1, 2, NaN; ties reversed
        {{0, 1}, "2673154"},  // the second key decides ties
        {{1}, "1234567"},
        {{}, "7654321"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ids);
        dataset set = mixed();
        set.order_by(list(c.keys));
        EXPECT_EQ(ids(set), c.ids);
    }
}

// Compared with a plain sort, with many ties and texts that differ near the end.
TEST(dataset_rows, order_of_many_rows) {
    std::mt19937_64 random(7);
    const auto any = [&]() -> val {
        switch (random() % 6) {
            case 0:
                return val();
            case 1:
                return val(i32(random() % 5) - 2);
            case 2:
                return val(double(random() % 5) / 2);
            case 3:
                return val((u64{1} << 60) + random() % 3);
            default:
                return str(("a long text " + std::to_string(random() % 9)).c_str());
        }
    };
    dataset set;
    set.resize(3000, 2);
    set.names.resize(2);
    for (u64 i = 0; i < set.rows(); ++i) {
        set.lines[i].id = i;
        for (val& v : set.lines[i].values) v = any();
    }
    for (const vector<u64>& keys : {list({0}), list({1, 0})}) {
        dataset sorted = set;
        sorted.order_by(keys);
        std::vector<const dataset::row*> expected;
        for (const dataset::row& line : set.lines) expected.push_back(&line);
        std::sort(expected.begin(), expected.end(), [&](auto* a, auto* b) {
            for (const u64 key : keys)
                if (const i64 order = vor::adt::order<val>::cmp(a->values[key], b->values[key]))
                    return order < 0;
            return a->id > b->id;
        });
        for (u64 i = 0; i < set.rows(); ++i) ASSERT_EQ(sorted.lines[i].id, expected[i]->id) << i;
    }
}

// Every pair of values is sorted as order<val> compares it, whatever their types.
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
        set.order_by(list({0}));
        EXPECT_EQ(ids(set), "21");
        if (values[i].info().is_string() || values[i + 1].info().is_string()) continue;
        EXPECT_NE(distinct_bits(values[i]), distinct_bits(values[i + 1]));
    }
    EXPECT_EQ(distinct_bits(val(u64{1} << 63)), distinct_bits(val(0x1p63f)));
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
    shuffled.order_by(list({1}));
    EXPECT_EQ(ids(shuffled), "1234567");
}

TEST(dataset_rows, groups_and_distinct_rows) {
    dataset set = mixed();
    vector<u64> ends;
    set.group_by(list({0}), ends);
    EXPECT_EQ(ids(set), "6273514");
    EXPECT_EQ(std::vector<u64>(ends.begin(), ends.end()), (std::vector<u64>{2, 3, 4, 6, 7}));

    set.unqiue_by(list({0}));
    EXPECT_EQ(ids(set), "27314");
}

TEST(dataset_rows, project) {
    const struct {
        std::initializer_list<u64> columns;
        bool except;
        const char* result;
    } cases[] = {
        {{2, 0}, false, "a,c|1:1,3"},
        {{2, 2}, false, "c|1:3"},
        {{2, 0}, true, "b|1:2"},
        {{0}, true, "b,c|1:2,3"},
    };
    for (const auto& c : cases) {
        dataset set = table({"a", "b", "c"}, {{val(1), val(2), val(3)}});
        set.project(list(c.columns), c.except);
        EXPECT_EQ(show(set), c.result);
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

// Whichever set most of the memory came from.
TEST(dataset_rows, large_joined_sets_give_their_memory_back) {
    dataset set = table({"a"}, {{val(1)}}), large = table({"a"}, {});
    large.resize(vor::util::usable_memory() / 256 / sizeof(val) + 1, 1);
    ASSERT_TRUE(set.join_v(std::move(large)));
    set.clear();
    EXPECT_EQ(set.lines.capacity, 0u);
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
    set.join_h(0, 0, right);
    EXPECT_EQ(show(set), "k,x,k,y|1:-1,a,-1,minus|3:5,c,5,first|5:5,e,5,first");
}
