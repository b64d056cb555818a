#include "db/disk/uidx_h.h"

#include <fstream>
#include <vector>

#include "column_fixture.h"

namespace vor::db::disk {
namespace {

fd_opt mapped(u64 min, u64 max) {
    return {.range_full = true, .min = min, .max = max};
}

template <class T>
std::vector<u64> ids_above(test_column<T>& col, T v) {
    adt::vector<u64> ids;
    col->by_value().select_gt(v, ids);
    return {ids.begin(), ids.end()};
}

// The 16 bytes of a slot, as two numbers.
std::pair<u64, u64> slot(const temp_dir& dir, u64 n) {
    std::ifstream file(dir.path + "/c.ih", std::ios::binary);
    std::pair<u64, u64> out;
    file.seekg(std::streamoff(n * 16));
    file.read(reinterpret_cast<char*>(&out.first), 8).read(reinterpret_cast<char*>(&out.second), 8);
    return out;
}

TEST(uidx_h, has_a_slot_for_each_value) {
    test_column<i8> col(mapped(0x80, 127));  // -128 to 126
    for (const i8 v : {-128, 126, 5}) EXPECT_TRUE(col->insert(v)) << int(v);
    for (const i8 v : {127, 5}) EXPECT_FALSE(col->insert(v)) << int(v);
    EXPECT_FALSE(col->update(3, 126));
    EXPECT_TRUE(col->update(3, -7));
    EXPECT_TRUE(col->delete_by_id(1));
    EXPECT_EQ(slot(col.dir, 254), std::pair(u64{2}, u64{0xFE}));
    EXPECT_EQ(slot(col.dir, 121), std::pair(u64{3}, u64{121}));
    EXPECT_EQ(slot(col.dir, 0), std::pair(u64{0}, u64{0x80}));  // emptied
    const std::map<u64, i8> rows = {{2, 126}, {3, -7}};
    EXPECT_EQ(col.rows(), rows);
    col.open();
    EXPECT_EQ(col.rows(), rows);
    EXPECT_TRUE(col->clear());
    EXPECT_EQ(col.rows().size(), 0u);
}

TEST(uidx_h, finds_values_that_lie_far_apart) {
    constexpr u64 far = 3'000'000'000;
    test_column<u64> col(mapped(10, ~u64{0}));
    for (const u64 v : {far, u64{10}, far + 1}) EXPECT_TRUE(col->insert(v)) << v;
    for (const u64 v : {u64{9}, ~u64{0} - 1, ~u64{0}}) EXPECT_FALSE(col->insert(v)) << v;
    EXPECT_EQ(ids_above<u64>(col, 9), (std::vector<u64>{2, 1, 3}));
    EXPECT_EQ(ids_above<u64>(col, 10), (std::vector<u64>{1, 3}));
    EXPECT_EQ(ids_above<u64>(col, far), (std::vector<u64>{3}));
    adt::vector<u64> largest;
    EXPECT_TRUE(col->by_value().select_max_k(2, largest));
    EXPECT_EQ(std::vector<u64>(largest.begin(), largest.end()), (std::vector<u64>{1, 3}));
}

// The index file is rebuilt from the rows, whatever it contains.
TEST(uidx_h, follows_the_rows) {
    test_column<i32> col(mapped(0, 20'000));
    for (i32 v = 9'999; v >= 0; --v) ASSERT_TRUE(col->insert(2 * v));
    const auto rows = col.rows();
    col.col.reset();
    std::ofstream(col.dir.path + "/c.ih", std::ios::binary) << std::string(4000, 'x');
    col.open();
    EXPECT_EQ(col.rows(), rows);
}

// Lost rows aren't restored from the index, which was itself made from them.
TEST(uidx_h, opens_beside_rows_that_count_none) {
    test_column<i32> col(mapped(0, 100));
    ASSERT_TRUE(col->insert(1));
    col.col.reset();
    std::fstream rows(col.dir.path + "/c.dt", std::ios::in | std::ios::out | std::ios::binary);
    rows.seekp(8 + disk_adt::subtree_size_at).put(0);
    rows.close();
    col.open();
    EXPECT_EQ(col->size(), 0u);
}

TEST(uidx_h, leaves_what_is_built_for_the_column) {
    test_column<i32> col(mapped(0, 100));
    for (const i32 v : {1, 2}) ASSERT_TRUE(col->insert(v));
    idx_builder<i32> loaded(col.dir / "c", mapped(0, 100));
    ASSERT_TRUE(loaded.add({1, 7}) && loaded.build());
    adt::vector<u64> gone;
    gone.push_back(2);
    EXPECT_TRUE(col->delete_rows(gone));
    EXPECT_EQ(ids_above(col, 0), std::vector<u64>{1});  // rebuilds its file
    EXPECT_TRUE(disk_adt::file_exists(col.dir / "c.ih.new"));
}

// After few changes, and after more than the index remembers.
TEST(uidx_h, is_taken_back_with_the_rows) {
    test_column<i32> col(mapped(0, 200'000));
    for (i32 v = 0; v < 100; ++v) ASSERT_TRUE(col->insert(v));
    const auto rows = col.rows();
    for (const i32 added : {10, 70'000}) {
        SCOPED_TRACE(added);
        const u64 last_id = col->last_id;
        col->store().begin_op();
        col->by_value().begin_op();
        EXPECT_TRUE(col->delete_by_id(8) && col->insert(7) && col->update(1, 150'000));
        for (i32 v = 0; v < added; ++v) ASSERT_TRUE(col->insert(1000 + v));
        col->store().drop();
        col->by_value().rows_taken_back();
        col->last_id = last_id;
        EXPECT_EQ(col.rows(), rows);
    }
}

// Values without a slot can only come from a changed catalogue.
TEST(uidx_h, finds_rows_outside_its_range_and_lets_them_go) {
    test_column<i32> col(false);
    for (const i32 v : {3, 7, 12}) ASSERT_TRUE(col->insert(v));
    col.col.reset();
    testing::internal::CaptureStdout();
    const auto narrow = field<i32>::open(*col.log, col.dir / "c", mapped(0, 10), 20);
    ASSERT_TRUE(narrow);
    adt::vector<u64> found;
    EXPECT_TRUE(narrow->by_value().select_ge(7, found));
    EXPECT_EQ(found.size, 2u);
    const val seven(7);
    found.resize(0);
    EXPECT_TRUE(narrow->select_few({&seven, &seven}, {.most = 2}, found));
    EXPECT_EQ(found.size, 1u);
    EXPECT_FALSE(narrow->insert(4));
    EXPECT_TRUE(narrow->delete_by_id(3));
    EXPECT_TRUE(narrow->insert(4));
    EXPECT_NE(testing::internal::GetCapturedStdout().find("c.ih: can't be rebuilt from the rows"),
              std::string::npos);
}

}  // namespace
}  // namespace vor::db::disk
