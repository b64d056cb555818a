#include "algorithm/tools/ordered_sets.h"

#include <gtest/gtest.h>

#include <vector>

using namespace vor::algorithm;

namespace {

struct row {
    u64 id;
    char from;
    bool operator==(const row&) const = default;
};

using ids = std::vector<u64>;

}  // namespace

TEST(ordered_sets, union_and_complement_pair_off_equal_keys) {
    struct {
        ids a, b, both, only_a;
    } cases[] = {
        {{1, 3, 5}, {3, 4}, {1, 3, 4, 5}, {1, 5}},
        {{1, 1}, {1}, {1, 1}, {1}},
        {{}, {2, 7}, {2, 7}, {}},
        {{2, 7}, {}, {2, 7}, {2, 7}},
        {{1, 2, 3, 5}, {2, 5, 9}, {1, 2, 3, 5, 9}, {1, 3}},
    };
    for (auto& c : cases) {
        ids out(c.a.size() + c.b.size());
        out.resize(set_union(c.a.data(), c.a.size(), c.b.data(), c.b.size(), out.data()));
        EXPECT_EQ(out, c.both);
        out.resize(c.a.size());
        out.resize(set_complement(c.a.data(), c.a.size(), c.b.data(), c.b.size(), out.data()));
        EXPECT_EQ(out, c.only_a);
    }
    const row a[] = {{1, 'a'}, {3, 'a'}}, b[] = {{1, 'b'}, {2, 'b'}};
    row out[4];
    ASSERT_EQ(set_union(a, 2, b, 2, out, &row::id), 3u);
    EXPECT_EQ(out[0], (row{1, 'a'}));
    EXPECT_EQ(out[1], (row{2, 'b'}));
}
