#include "algorithm/misc.h"

#include <gtest/gtest.h>

#include "algorithm/crc.h"
#include "algorithm/sort_by.h"
#include "algorithm/utf8.h"

using namespace vor::algorithm;

TEST(misc, edit_distance) {
    const std::string long_a(300, 'a'), long_b = "b" + std::string(298, 'a') + "cc";
    struct {
        std::string a, b;
        u64 distance;
    } cases[] = {{"flaw", "lawn", 2}, {"kitten", "sitting", 3},
                 {"", "texts", 5},    {"same", "same", 0},
                 {"a", "A", 1},       {long_a, long_b, 3}};
    for (auto& c : cases) {
        EXPECT_EQ(lvst_dis_v1(c.a.data(), c.a.size(), c.b.data(), c.b.size()), c.distance);
        EXPECT_EQ(lvst_dis_v1(c.b.data(), c.b.size(), c.a.data(), c.a.size()), c.distance);
    }
}

TEST(misc, random_numbers_stay_in_their_range_and_reach_all_of_it) {
    EXPECT_EQ(rnd_bw(7, 7), 7u);
    int hits[5] = {};
    for (int i = 0; i < 5000; ++i) {
        const u64 v = rnd_bw(10, 14);
        ASSERT_TRUE(v >= 10 && v <= 14);
        ++hits[v - 10];
    }
    for (int h : hits) EXPECT_NEAR(h, 1000, 250);
    EXPECT_NE(rnd_bw(0, ~u64{0}), rnd_bw(0, ~u64{0}));
}

TEST(misc, crc_tables) {
    EXPECT_EQ(make_crc16_t(0xA001)[128], 0xA001);
    EXPECT_EQ(make_crc16_t(0xA001)[1], 0xC0C1);
    u32 crc = ~0u;
    for (char c : std::string("123456789"))
        crc = crc >> 8 ^ crc32_t[(crc ^ static_cast<u8>(c)) & 255];
    EXPECT_EQ(~crc, 0xCBF43926);
}

TEST(misc, utf8_both_ways) {
    struct {
        u32 code;
        const char* bytes;
    } cases[] = {{0x41, "A"},
                 {0x7f, "\x7f"},
                 {0x80, "\xc2\x80"},
                 {0x7ff, "\xdf\xbf"},
                 {0x800, "\xe0\xa0\x80"},
                 {0xd800, "\xed\xa0\x80"},
                 {0xffff, "\xef\xbf\xbf"},
                 {0x10000, "\xf0\x90\x80\x80"},
                 {0x10ffff, "\xf4\x8f\xbf\xbf"}};
    for (auto& c : cases) {
        unsigned char out[5] = {};
        const i32 n = encode_utf8(c.code, out);
        EXPECT_EQ(std::string(reinterpret_cast<char*>(out)), c.bytes);
        u32 code = 0;
        EXPECT_EQ(decode_utf8(out, code), n);
        EXPECT_EQ(code, c.code);
    }
    unsigned char out[4];
    EXPECT_EQ(encode_utf8(0x110000, out), -1);
    for (const char* bad : {"\x80", "\xc3", "\xe4\xb8", "\xf8\x88\x80\x80\x80", "\xf0\x90\x80z"}) {
        u32 code = 1;
        EXPECT_EQ(decode_utf8(reinterpret_cast<const unsigned char*>(bad), code), 0xff);
        EXPECT_EQ(code, 0u);
    }
}

TEST(misc, sorted_by_a_number_equal_items_stay_as_they_stand) {
    struct item {
        u64 number;
        u64 place;
    };
    for (const u64 size : {0, 1, 2, 127, 128, 3000}) {
        for (const u64 most : {u64{3}, u64{70000}, ~u64{0}}) {
            SCOPED_TRACE(std::to_string(size) + " up to " + std::to_string(most));
            std::vector<item> items(size), scratch(size);
            for (u64 i = 0; i < size; ++i) items[i] = {rnd_bw(0, most), i};
            sort_by([](const item& i) { return i.number; }, items.data(), size, scratch.data());
            for (u64 i = 1; i < size; ++i) {
                const item &a = items[i - 1], &b = items[i];
                ASSERT_TRUE(a.number < b.number || (a.number == b.number && a.place < b.place));
            }
        }
    }
}
