#include "algorithm/tools/bytes.h"

#include <gtest/gtest.h>

#include "text.h"

using namespace vor::algorithm::str;

TEST(bytes, binary_and_hexadecimal_text) {
    struct {
        const char *bits, *hex, *upper;
    } cases[] = {{"101", "5", "5"},
                 {"111110000", "1f0", "1F0"},
                 {"10101111", "af", "AF"},
                 {"10x2", "", ""},
                 {"", "", ""}};
    for (auto& c : cases) {
        EXPECT_EQ(b2h(c.bits, false), c.hex) << c.bits;
        EXPECT_EQ(b2h(c.bits, true), c.upper) << c.bits;
    }
    EXPECT_EQ(h2b("aF0"), "101011110000");
    EXPECT_EQ(h2b("ag"), "");
    EXPECT_STREQ(hex_t[0xa7], "a7");
}

TEST(bytes, binary_text_of_one_byte) {
    EXPECT_EQ(c2b(0x85), "10000101");
    struct {
        const char* bits;
        bool valid;
        u8 value;
    } cases[] = {{"101", true, 5}, {"110000101", true, 0x85}, {"11x1", false, 6}, {"", true, 0}};
    for (auto& c : cases) {
        u8 value;
        EXPECT_EQ(b2c(c.bits, strlen(c.bits), value), c.valid) << c.bits;
        EXPECT_EQ(b2c(c.bits), c.value) << c.bits;
    }
}
