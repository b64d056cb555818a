#include "adt/map.h"

#include <gtest/gtest.h>

#include <limits>

#include "adt/set.h"
#include "text.h"

using vor::adt::map;
using vor::adt::set;
using vor::adt::string::xstring;
using vor::adt::string::xstring_view;

namespace {

constinit map<xstring, xstring> map_before_main;

}  // namespace

TEST(map, insert_never_overwrites_and_insert_or_assign_does) {
    auto& m = map_before_main;
    EXPECT_TRUE(m.insert("b", "1"));
    EXPECT_FALSE(m.insert("b", "2"));
    EXPECT_EQ(m.find("b")->value.second, "1");
    EXPECT_EQ(m.insert_or_assign("b"), "1");
    m.insert_or_assign("b", "3");
    EXPECT_EQ(m.find(xstring_view("b"))->value.second, "3");
    EXPECT_EQ(m.insert_or_assign("a"), "");
    EXPECT_EQ(m.insert_or_assign("c", "4"), "4");
    EXPECT_EQ(m.count, 3u);
    EXPECT_EQ(m.find("d"), nullptr);
}

TEST(map, erase_by_iterator_gives_the_successor) {
    map<u64, int> m;
    for (u64 k = 0; k < 20; ++k) m.insert(k, 0);
    u64 expected = 0;
    for (auto it = m.begin(); it; ++expected) {
        EXPECT_EQ(it->value.first, expected);
        it = expected % 2 ? m.next(it) : m.erase(it);
    }
    EXPECT_EQ(expected, 20u);
    EXPECT_EQ(m.count, 10u);
    EXPECT_EQ(m.erase(m.find(0)), nullptr);
    EXPECT_FALSE(m.erase(u64{0}));
    EXPECT_TRUE(m.erase(19));
    EXPECT_EQ(m.count, 9u);
    EXPECT_EQ(m.last()->value.first, 17u);
    m.clear();
    EXPECT_EQ(m.count, 0u);
    EXPECT_EQ(m.begin(), nullptr);
    EXPECT_TRUE(m.insert(5, 1));
    EXPECT_EQ(m.count, 1u);
}

TEST(set, counts_what_it_holds) {
    set<u16> s;
    EXPECT_TRUE(s.insert(65535));
    EXPECT_TRUE(s.insert(1));
    EXPECT_FALSE(s.insert(1));
    EXPECT_EQ(s.count, 2u);
    EXPECT_EQ(s.last()->value, 65535);
    EXPECT_FALSE(s.erase(2));
    EXPECT_TRUE(s.erase(1));
    EXPECT_EQ(s.count, 1u);
    s.clear();
    EXPECT_EQ(s.count, 0u);
}

TEST(set, nan_is_one_key_behind_all_numbers) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    set<double> s;
    for (double v : {1.0, nan, 3.0, -0.0, 2.0}) EXPECT_TRUE(s.insert(v));
    EXPECT_FALSE(s.insert(-nan));
    EXPECT_FALSE(s.insert(0.0));
    for (double v : {0.0, 1.0, 2.0, 3.0}) EXPECT_TRUE(s.find(v)) << v;
    EXPECT_TRUE(s.find(nan));
    EXPECT_NE(s.last()->value, s.last()->value);
}
