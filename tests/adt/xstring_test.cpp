#include "adt/xstring.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstdint>
#include <cstdio>
#include <limits>
#include <random>

#include "text.h"

using vor::adt::string::xstring;
using vor::adt::string::xstring_view;

namespace {

constinit xstring text_before_main;

void expect(const xstring& s, const char* content, u64 capacity) {
    EXPECT_EQ(s, content);
    EXPECT_EQ(s.capacity, capacity) << content;
    EXPECT_TRUE(!s.data || s.data[s.length] == 0);
}

}  // namespace

TEST(xstring, grows_to_twice_the_need_after_the_first_buffer) {
    xstring s;
    EXPECT_EQ(s.data, nullptr);
    s.assign("");
    expect(s, "", 1);
    s = "abc";
    expect(s, "abc", 4);
    s.assign("seven77");
    expect(s, "seven77", 16);
    s.assign("abc");
    expect(s, "abc", 16);
    s.assign(static_cast<const char*>(nullptr));
    expect(s, "abc", 16);
    s.resize(1);
    expect(s, "a", 16);
    s.resize(3, 'x');
    expect(s, "axx", 16);
    expect(xstring(s), "axx", 4);
    expect(xstring(0, 'x'), "", 1);
    EXPECT_EQ(text_before_main.length, 0u);
}

TEST(xstring, takes_parts_of_itself) {
    xstring s("ab");
    s.append(s);
    expect(s, "abab", 10);
    s.append(xstring_view(s.data + 1, 3)).append(s).append(s);
    EXPECT_EQ(s, "ababbabababbabababbabababbab");
    s.assign(s, 4, 3);
    EXPECT_EQ(s, "bab");
    const xstring hello("hello");
    struct {
        u64 pos, n;
        const char* content;
    } cases[] = {{2, xstring::npos, "llo"}, {2, 100, "llo"}, {5, 1, ""}, {1, 2, "el"}};
    for (auto& c : cases) {
        s.assign(hello, c.pos, c.n);
        EXPECT_EQ(s, c.content);
    }
}

TEST(xstring, plus_makes_a_string_of_exactly_its_size) {
    const xstring a("ab"), none;
    expect(a + a, "abab", 5);
    expect(a + "c", "abc", 4);
    expect("c" + a, "cab", 4);
    expect('c' + a, "cab", 4);
    expect(a + 'c', "abc", 4);
    expect("" + none, "", 1);
}

TEST(xstring, replace_rebuilds_the_buffer_only_when_it_finds_something) {
    struct {
        const char *text, *from, *to, *result;
        bool changed;
    } cases[] = {
        {"aaa", "aa", "b", "ba", true},
        {"abab", "ab", "", "", true},
        {"abab", "b", "xyz", "axyzaxyz", true},
        {"xaax", "a", "b", "xbbx", true},
        {"abc", "", "x", "abc", false},
        {"abc", "d", "x", "abc", false},
        {"", "a", "x", "", false},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        xstring s(100, ' ');
        s.assign(c.text);
        s.replace(c.from, c.to);
        expect(s, c.result, c.changed ? s.length + 1 : 101);
    }
    xstring s("ab");
    s.replace(s, s + s);
    EXPECT_EQ(s, "abab");
    s.replace(s, s);
    EXPECT_EQ(s, "abab");
}

TEST(xstring, numbers_become_decimal_text) {
    EXPECT_EQ(xstring::to_string(0), "0");
    EXPECT_EQ(xstring::to_string(static_cast<u8>(65)), "65");
    EXPECT_EQ(xstring::to_string(std::numeric_limits<i8>::min()), "-128");
    EXPECT_EQ(xstring::to_string(std::numeric_limits<i64>::min()), "-9223372036854775808");
    EXPECT_EQ(xstring::to_string(std::numeric_limits<u64>::max()), "18446744073709551615");
}

TEST(xstring, doubles_read_as_printf_writes_them) {
    char text[400];
    const auto check = [&](double v) {
        std::snprintf(text, sizeof text, "%f", v);
        EXPECT_EQ(xstring::to_string(v), text);
    };
    for (double v :
         {0.0, -0.0, 0.5, 2.0000005, 1e308, -std::numeric_limits<double>::max(),
          std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::quiet_NaN()}) {
        check(v);
    }
    std::mt19937_64 bits(1);
    for (int i = 0; i < 2000; ++i) check(std::bit_cast<double>(bits()));
}

TEST(xstring, hex_text) {
    struct {
        i64 v;
        bool even, upper, prefix;
        const char* text;
    } cases[] = {
        {255, false, false, false, "ff"},  {15, true, true, true, "0X0F"},
        {-26, true, false, true, "-0x1a"}, {0, true, false, true, "0x00"},
        {0, false, false, false, "0"},     {INT64_MIN, false, false, false, "-8000000000000000"},
    };
    for (auto& c : cases) EXPECT_EQ(xstring::to_string_hex(c.v, c.even, c.upper, c.prefix), c.text);
}

TEST(xstring_view, stol_and_stoul_read_a_number_and_say_where_it_ends) {
    struct {
        const char* text;
        i32 base;
        i64 value;
        u64 idx;
    } cases[] = {
        {"42", 10, 42, 2},    {"  -12abc", 10, -12, 5},
        {"0x1A", 0, 26, 4},   {"0x", 0, 0, 2},
        {"019", 0, 17, 3},    {"", 10, 0, 0},
        {"   ", 10, 0, 3},    {"-", 10, 0, 1},
        {"+-5", 10, 0, 1},    {"0b101", 0, 5, 5},
        {"0b1", 16, 0xb1, 3}, {"0b12", 2, 4, 4},
        {" +0", 0, 0, 3},     {"0", 2, 0, 1},
        {"0", 16, 0, 1},      {"0z", 16, 0, 1},
        {"12F", 12, 183, 3},  {"x", 0, 0, 0},
        {"0012", 10, 12, 4},  {"-9223372036854775808", 10, INT64_MIN, 20},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        // An allocation of exactly the text's size: a read past its end is caught.
        const u64 n = std::strlen(c.text);
        char* const exact = new char[n];
        std::memcpy(exact, c.text, n);
        u64 idx = 99;
        EXPECT_EQ(xstring_view::stol({exact, n}, &idx, c.base), c.value);
        EXPECT_EQ(idx, c.idx);
        EXPECT_EQ(xstring_view::stol({exact, n}, nullptr, c.base), c.value);
        delete[] exact;
    }
    u64 idx = 99;
    EXPECT_EQ(xstring_view::stoul("-5", &idx, 10), 0u);
    EXPECT_EQ(idx, 0u);
    EXPECT_EQ(xstring_view::stoul("+18446744073709551615", &idx, 10), ~u64{0});
}
