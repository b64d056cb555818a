#include "algorithm/tools/chars.h"

#include <gtest/gtest.h>

#include "text.h"

using namespace vor::algorithm::str;

TEST(chars, classes) {
    const std::string digits = "0123456789", lower = "abcdefghijklmnopqrstuvwxyz";
    std::string printable, ascii;
    for (int i = 0; i < 128; ++i) ascii += static_cast<char>(i);
    for (int i = 32; i < 127; ++i) printable += static_cast<char>(i);
    struct {
        bool (*is)(char);
        std::string members;
    } cases[] = {{is_lower, lower},
                 {is_upper, "ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
                 {is_num, digits},
                 {is_hex_num, digits + "abcdefABCDEF"},
                 {is_low_hex_num, digits + "abcdef"},
                 {is_upp_hex_num, digits + "ABCDEF"},
                 {is_oct_num, "01234567"},
                 {is_bin_num, "01"},
                 {is_printable_except_elws, printable + "\t\n\r"},
                 {is_asc, ascii}};
    for (auto& c : cases) {
        for (int i = -128; i < 128; ++i) {
            const char byte = static_cast<char>(i);
            EXPECT_EQ(c.is(byte), c.members.find(byte) != std::string::npos) << c.members << i;
        }
    }
    EXPECT_TRUE(is_ctrl('\x7f') && is_ctrl('\xc3') && is_ctrl('\n') && !is_ctrl(' '));
}

TEST(chars, classes_of_whole_texts) {
    struct {
        const char* text;
        u64 n;
        bool all, any, none;
    } cases[] = {{"ab", 2, true, true, false},
                 {"a1", 2, false, true, false},
                 {"12", 2, false, false, true},
                 {"ab", 0, false, false, true},
                 {nullptr, 2, false, false, true}};
    for (auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(all_of_alphet(c.text, c.n), c.all);
        EXPECT_EQ(any_of_alphet(c.text, c.n), c.any);
        EXPECT_EQ(none_of_alphet(c.text, c.n), c.none);
    }
    EXPECT_TRUE(is_lower("ab", 2) && !is_lower("aB", 2) && is_lower("", 0) && is_upper("A", 1));
}

TEST(chars, case_in_place) {
    xstring text("aZ1\xc3\xa9");
    to_upper(text);
    EXPECT_EQ(text, "AZ1\xc3\xa9");
    to_lower(text);
    EXPECT_EQ(text, "az1\xc3\xa9");
    to_upper(text.data[0]);
    EXPECT_EQ(text, "Az1\xc3\xa9");
}

TEST(chars, ncompare_orders_what_differs_as_it_stands) {
    struct {
        const char *a, *b;
        i64 result;
    } cases[] = {{"ABC", "abc", 0}, {"a", "B", 1},       {"B", "a", -1}, {"aB", "Abc", -3},
                 {"Abc", "aB", 3},  {"xA", "Xb", -2},    {"", "x", -1},  {"", "", 0},
                 {"\x80", "a", -1}, {"\xc3", "\xe3", -1}};
    for (auto& c : cases) EXPECT_EQ(ncompare(c.a, c.b), c.result) << c.a << " " << c.b;

    EXPECT_TRUE(is_eq_n('a', 'A') && is_lteq_n('a', 'A') && is_gteq_n('a', 'A'));
    EXPECT_TRUE(is_gt_n('a', 'B') && is_neq_n('a', 'B') && !is_lt_n('a', 'B'));
    EXPECT_TRUE(is_eq_n(xstring("aBc"), xstring("AbC")) && is_neq_n(xstring("ab"), xstring("ABC")));
}
