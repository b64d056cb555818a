#include "db/types.h"

#include <gtest/gtest.h>

#include <cmath>

#include "text.h"

namespace vor::db::disk {
namespace {

TEST(types, index_and_name_of_descriptors) {
    struct {
        val_info info;
        u8 index;
    } cases[] = {
        {val_info(i8()), 0},          {val_info(u8()), 1},
        {val_info(i16()), 2},         {val_info(u64()), 7},
        {val_info(1.0f), 8},          {val_info(1.0), 9},
        {val_info(fs_str<4>()), 10},  {val_info(fs_str<256>()), 16},
        {val_info(date()), 17},       {val_info(date_time()), 19},
        {val_info(), no_column_type}, {{3, sign_none, kind_string}, no_column_type},
        {{0, 2, 0}, no_column_type},  {{12, 0, 0}, no_column_type},
        {{0, 3, 0}, no_column_type},  {{0, 0, 7}, no_column_type},
    };
    for (auto& c : cases) EXPECT_EQ(c.info.index(), c.index) << int{c.index};
    EXPECT_FALSE(val_info().is_valid());
    EXPECT_STREQ(type_name_t[column_type<fs_str<16>>::index], "string16");

    val_info back;
    back.from_str(val_info(1.0f).as_str());
    EXPECT_EQ(back, val_info(1.0f));
}

TEST(types, texts_that_a_descriptor_holds) {
    EXPECT_EQ(column_type<fs_str<4>>::info.max_text(), 3u);
    EXPECT_EQ(column_type<fs_str<8>>::info.max_text(), 7u);
    EXPECT_EQ(column_type<fs_str<256>>::info.max_text(), 255u);
}

TEST(types, fixed_text_is_cut_and_filled) {
    const fs_str<8> abc("abc", 3);
    EXPECT_EQ(std::memcmp(&abc, "\3abc\0\0\0\0", 8), 0);
    EXPECT_EQ(fs_str<8>("abcdefghij", 10).view(), "abcdefg");

    fs_str<4> damaged("abc", 3);
    damaged.length = 200;
    EXPECT_EQ(damaged.view(), "abc");
}

template <class E>
i64 cmp(const E& a, const E& b) {
    return adt::order<E>::cmp(a, b);
}

TEST(types, order_of_the_entry_records) {
    const field_sv<i32> a{1, 5}, b{2, 5}, c{2, 4};
    EXPECT_LT(cmp(a, b), 0);
    EXPECT_EQ(cmp(b, c), 0);
    EXPECT_EQ(cmp(mem::idx_sv<i32>{a}, mem::idx_sv<i32>{b}), 0);
    EXPECT_GT(cmp(mem::idx_sv<i32>{a}, mem::idx_sv<i32>{c}), 0);
    EXPECT_LT(cmp(mem::idx_rsv<i32>{a}, mem::idx_rsv<i32>{b}), 0);

    using key = mem::idx_sv<fs_str<8>>;
    EXPECT_LT(cmp(key{{1, {"ab", 2}}}, key{{1, {"abc", 3}}}), 0);
    EXPECT_LT(cmp(key{{1, {"\x80", 1}}}, key{{1, {"a", 1}}}), 0);
    EXPECT_LT(cmp(date{2023, 12, 31}, date{2024, 1, 1}), 0);
    EXPECT_LT(cmp(time{1, 2, 3, 4}, time{1, 2, 3, 5}), 0);
    EXPECT_GT(cmp(double{NAN}, 1.0), 0);
}

}  // namespace
}  // namespace vor::db::disk
