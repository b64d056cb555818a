#include "algorithm/tools/bits.h"

#include <gtest/gtest.h>

#include "algorithm/tools/bytes.h"

using namespace vor::algorithm::str;

TEST(bits, integers) {
    EXPECT_EQ(u8_bit_rev(0x13), 0xc8);
    EXPECT_EQ(u16_bit_rev(0x0013), 0xc800);
    EXPECT_EQ(u32_bit_rev(0x13), 0xc8000000u);
    EXPECT_EQ(u64_bit_rev(0x13), 0xc800000000000000u);
    EXPECT_EQ(rot(u8{0x81}, 1), 0x03);
    EXPECT_EQ(rot(u8{0x81}, -1), 0xc0);
    EXPECT_EQ(rot(u8{0x81}, 8), 0x81);
    EXPECT_EQ(rot(u16{0x8001}, -16), 0x8001);
    EXPECT_EQ(rot(u64{1}, -1), u64{1} << 63);
    EXPECT_EQ(pa(0xff, 0, 2, 4), 0xe3);
    EXPECT_EQ(po(0, 0xff, 0, 7), 0xff);
    EXPECT_EQ(px(0x0f, 0xff, 3, 7), 0xf7);
}

TEST(bits, strings_count_from_the_highest_bit_of_the_first_byte) {
    char bytes[] = {0x01, 0x00, 0x03};
    mem_bit_rev_r(bytes, 3);
    EXPECT_EQ(std::string(bytes, 3), std::string("\xc0\x00\x80", 3));
    mem_bit_set_r(bytes, 9, true);
    mem_bit_set_r(bytes, 0, false);
    EXPECT_EQ(std::string(bytes, 3), "\x40\x40\x80");
    EXPECT_TRUE(mem_bit_get(bytes, 16));
}

TEST(bits, ranges) {
    char bytes[32] = {0x18};  // bits 3 and 4
    bytes[31] = 1;            // bit 255
    struct {
        u8 s, e;
        bool all_0, all_1, any_0, any_1;
        u32 count_1;
        u8 first_0, first_1, last_0, last_1;
    } cases[] = {
        {0, 7, false, false, true, true, 2, 0, 3, 7, 4},
        {3, 4, false, true, false, true, 2, 1, 0, 0, 1},
        {0, 2, true, false, true, false, 0, 0, 2, 2, 0},
        {4, 4, false, true, false, false, 1, 0, 0, 0, 0},
        {5, 4, true, true, false, false, 0, 0, 0, 0, 0},
        {0, 255, false, false, true, true, 3, 0, 3, 254, 255},
        {255, 255, false, true, false, false, 1, 0, 0, 0, 0},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.s) + " to " + std::to_string(c.e));
        EXPECT_EQ(is_all_0(bytes, c.s, c.e), c.all_0);
        EXPECT_EQ(is_all_1(bytes, c.s, c.e), c.all_1);
        EXPECT_EQ(is_any_0(bytes, c.s, c.e), c.any_0);
        EXPECT_EQ(is_any_1(bytes, c.s, c.e), c.any_1);
        EXPECT_EQ(count_of_1(bytes, c.s, c.e), c.count_1);
        EXPECT_EQ(count_of_0(bytes, c.s, c.e), u32(c.e - c.s + 1) - c.count_1);
        EXPECT_EQ(first_of_0(bytes, c.s, c.e), c.first_0);
        EXPECT_EQ(first_of_1(bytes, c.s, c.e), c.first_1);
        EXPECT_EQ(last_of_0(bytes, c.s, c.e), c.last_0);
        EXPECT_EQ(last_of_1(bytes, c.s, c.e), c.last_1);
    }
}
