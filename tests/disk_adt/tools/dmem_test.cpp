#include "disk_adt/tools/dmem.h"

#include <gtest/gtest.h>

#include "temp_dir.h"

namespace vor::disk_adt {
namespace {

struct point {
    i64 x = 0;
    i32 y = 0;
    i32 z = 0;
};

class dmem : public testing::Test {
protected:
    dmem() {
        EXPECT_TRUE(log.open(dir / "meta.undo.log"));
        open();
    }

    void open() {
        store.reset();
        store = node_store::open_store(log, dir / "p.dt", dir / "p.us", sizeof(point));
        ASSERT_TRUE(store);
    }

    temp_dir dir;
    journal log;
    std::unique_ptr<node_store> store;
};

TEST_F(dmem, keeps_records_and_parts_of_them) {
    {
        dmem_l<point> points(*store);
        EXPECT_EQ(points.append(2, {1, 2, 3}), 0);
        EXPECT_EQ(points.append(1, {4, 5, 6}), 32);
        EXPECT_TRUE(points.modify(1, {7, 8, 9}));
        const i32 y = 50;
        EXPECT_TRUE(points.modify(2 * sizeof(point) + 8, &y, sizeof y));
        const i64 root = 16;
        EXPECT_TRUE(points.modify(points.root_word, &root, sizeof root));
    }
    open();
    const dmem_l<point> points(*store);
    point p;
    EXPECT_TRUE(points.fetch(1, p));
    EXPECT_EQ(p.z, 9);
    EXPECT_TRUE(points.fetch(2, p));
    EXPECT_EQ(p.y, 50);
    i64 root = 0;
    EXPECT_TRUE(points.fetch(points.root_word, &root, sizeof root));
    EXPECT_EQ(root, 16);
}

TEST_F(dmem, refuses_what_is_no_part_of_a_record) {
    dmem_l<point> points(*store);
    ASSERT_EQ(points.append(2, {1, 2, 3}), 0);
    const struct {
        u64 pos, n;
    } cases[] = {{12, 5}, {32, 1}, {~u64{0} - 3, 4}, {0, ~u64{0}}, {points.root_word, 4}};
    char bytes[64] = {};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.pos << " " << c.n);
        EXPECT_FALSE(points.fetch(c.pos, bytes, c.n));
        EXPECT_FALSE(points.modify(c.pos, bytes, c.n));
    }
    for (const i64 root : {8, 32, -2}) EXPECT_FALSE(points.modify(points.root_word, &root, 8));
    point p;
    for (const u64 index : {u64{2}, ~u64{0} / 16 + 1}) {  // the second one's position wraps to 0
        EXPECT_FALSE(points.fetch(index, p));
        EXPECT_FALSE(points.modify(index, p));
    }
}

TEST_F(dmem, uses_freed_places_again) {
    dmem_block_l<point> points(*store);
    for (i64 i = 0; i < 3; ++i) EXPECT_EQ(points.alloc_1({i}), 16 * i);
    EXPECT_TRUE(points.push_ptr(0) && points.push_ptr(16));
    EXPECT_EQ(points.count(), 2u);
    i64 pos = -5;
    EXPECT_TRUE(points.pop_ptr(pos));
    EXPECT_EQ(pos, 16);
    EXPECT_EQ(points.alloc_1({8}), 0);
    EXPECT_EQ(points.alloc_1({9}), 48);
    EXPECT_FALSE(points.pop_ptr(pos));
    EXPECT_EQ(pos, 16);
}

TEST_F(dmem, ends_several_changes_together) {
    dmem_block_l<point> points(*store);
    ASSERT_EQ(points.alloc_1({1}), 0);
    for (const bool kept : {false, true}) {
        store->begin_op();
        EXPECT_TRUE(points.owner.modify(0, {2}));
        EXPECT_TRUE(points.push_ptr(0));
        if (!kept) store->fail();
        EXPECT_EQ(points.cancel_log(), kept);
        point p;
        EXPECT_TRUE(points.owner.fetch(0, p));
        EXPECT_EQ(p.x, kept ? 2 : 1);
        EXPECT_EQ(points.count(), kept);
    }
}

TEST_F(dmem, gives_memory_back_between_calls) {
    dmem_l<point> points(*store);
    ASSERT_EQ(points.append(20'000, {1, 2, 3}), 0);
    ASSERT_TRUE(log.flush());
    frame_pool::set_limit(4);
    point p;
    for (u64 i = 0; i < 20'000; i += 100) {
        ASSERT_TRUE(points.fetch(i, p));
        EXPECT_FALSE(frame_pool::is_full()) << i;
    }
    frame_pool::set_limit(0);
}

}  // namespace
}  // namespace vor::disk_adt
