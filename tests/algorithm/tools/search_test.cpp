#include "algorithm/tools/search.h"

#include <gtest/gtest.h>

#include "text.h"

using namespace vor::algorithm;
using str::xstring;
using str::xstring_view;

TEST(search, bytes_inside_and_outside_a_set) {
    struct {
        const char *text, *set;
        i64 first_any, last_any, first_none, last_none;
    } cases[] = {{"abcab", "ba", 0, 4, 2, 2},  {"abcab", "c", 2, 2, 0, 4},
                 {"aaa", "a", 0, 2, -1, -1},   {"aaa", "x", -1, -1, 0, 2},
                 {"aaa", "", -1, -1, -1, -1},  {"", "a", -1, -1, -1, -1},
                 {"a\xff", "\xff", 1, 1, 0, 0}};
    for (auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " / " + c.set);
        xstring set(c.set);
        EXPECT_EQ(str::first_any_of(xstring(c.text), set), c.first_any);
        EXPECT_EQ(str::last_any_of(xstring(c.text), set), c.last_any);
        EXPECT_EQ(str::first_none_of(xstring(c.text), set), c.first_none);
        EXPECT_EQ(str::last_none_of(xstring(c.text), set), c.last_none);
    }
    EXPECT_EQ(vor::algorithm::first_any_of<char>("abcabc", 1, 4, "a", 1), 3);
    EXPECT_EQ(vor::algorithm::last_any_of<char>("abcabc", 1, 4, "c", 1), 2);
    EXPECT_EQ(vor::algorithm::first_none_of_s<char>("abcabc", 3, 4, "ab", 2), -1);
}

TEST(search, a_set_of_more_than_15_bytes_comes_back_in_order) {
    char set[] = "ponmlkjihgfedcb\x80";
    EXPECT_EQ(str::first_any_of("xyc", 3, set, 15), 2);
    EXPECT_STREQ(set, "ponmlkjihgfedcb\x80");
    EXPECT_EQ(str::last_none_of("xyc", 3, set, 16), 1);
    EXPECT_STREQ(set,
                 "\x80"
                 "bcdefghijklmnop");
}

TEST(search, bytes_and_texts) {
    const xstring text("abaab");
    EXPECT_EQ(str::first(text, "ab"), 0);
    EXPECT_EQ(str::rfind(text, "ab"), 3);
    EXPECT_EQ(str::find_last("aaa", 3, "aa", 2), 1);
    EXPECT_EQ(str::find_end(text, ""), -1);
    EXPECT_FALSE(str::contain(text, ""));
    EXPECT_TRUE(str::contain("abaab", 5, 'b'));
    EXPECT_EQ(str::first_not_of(text, 'a'), 1);
    EXPECT_EQ(str::last_not_of(text, 'b'), 3);
    EXPECT_EQ(str::last_of("", 0, 'a'), -1);

    struct {
        const char* text;
        bool all, any, none, any_not;
    } cases[] = {{"aa", true, true, false, false},
                 {"ab", false, true, false, true},
                 {"b", false, false, true, true},
                 {"", false, false, true, false}};
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        const xstring t(c.text);
        EXPECT_EQ(str::all_of(t, 'a'), c.all);
        EXPECT_EQ(str::any_of(t, 'a'), c.any);
        EXPECT_EQ(str::none_of(t, 'a'), c.none);
        EXPECT_EQ(str::any_not_of(t, 'a'), c.any_not);
    }
    const std::string many = std::string(1000, 'a') + "b" + std::string(20, 'a');
    EXPECT_EQ(str::count_of(many.data(), many.size(), 'a'), 1020);
    EXPECT_EQ(str::count_not_of(xstring(many.data(), many.size()), 'a'), 1);
}

TEST(search, ranges_between_delimiters) {
    using range = bool(const xstring_view&, const xstring_view&, const xstring_view&, i64&, i64&);
    range* const rules[] = {str::range_ll,        str::range_lr,        str::range_rl,
                            str::range_max,       str::range_rr,        str::range_min,
                            str::first_range_min, str::first_range_max, str::last_range_min,
                            str::last_range_max};
    struct {
        const char *text, *open, *close, *found;
    } cases[] = {
        {"((a)(b))", "(", ")", "0-3 0-7 0-7 0-7 4-7 1-6 1-3 0-3 4-6 4-7 "},
        {"a|b|c|d", "|", "|", "1-3 1-5 1-5 1-5 3-5 1-5 1-3 1-3 3-5 3-5 "},
        {"x<<y>>z", "<<", ">>", "1-5 1-5 1-5 1-5 1-5 1-5 1-5 1-5 1-5 1-5 "},
        {"aaa(", "aa", "(", "0-3 0-3 0-3 0-3 1-3 0-3 0-3 0-3 1-3 1-3 "},
        // Nothing found: what from and to hold afterwards; 9 means unchanged.
        {"abc", "ab", "bc", "0/-1 0/-1 -1/1 0/-1 -1/1 9/9 9/9 9/9 9/9 9/9 "},
        {")(", "(", ")", "1/-1 1/-1 -1/0 1/-1 -1/0 9/9 9/9 9/9 9/9 9/9 "},
        {"ab", "(", "b", "-1/9 -1/9 -1/1 -1/9 -1/1 9/9 9/9 9/9 9/9 9/9 "},
        {"ab", "a", "", "0/-1 0/-1 9/-1 0/-1 9/-1 9/9 9/9 9/9 9/9 9/9 "},
        {"", "(", ")", "-1/-1 -1/-1 9/-1 -1/-1 -1/-1 -1/-1 -1/-1 -1/-1 -1/-1 -1/-1 "},
    };
    for (auto& c : cases) {
        std::string found;
        for (range* const rule : rules) {
            i64 from = 9, to = 9;
            const char* const between = rule(c.text, c.open, c.close, from, to) ? "-" : "/";
            found += std::to_string(from) + between + std::to_string(to) + " ";
        }
        EXPECT_EQ(found, c.found) << c.text;
    }

    i64 from = 9, to = 9;
    EXPECT_TRUE(range_min_of("((a))((b))", 4, 9, "(", 1, ")", 1, from, to));
    EXPECT_EQ(from, 6);
    EXPECT_EQ(to, 8);
    EXPECT_FALSE(last_range_min_of("(a)", 1, 2, "(", 1, ")", 1, from, to));
    EXPECT_EQ(from, 6);
}

TEST(search, a_range_runs_from_the_first_opening_to_the_next_closing_delimiter) {
    struct {
        const char *text, *open, *close;
        i64 from, to;  // -7: nothing written
    } cases[] = {{"((a)(b))", "(", ")", 0, 3}, {"x<<y>>z", "<<", ">>", 1, 4},
                 {"a|b|c|d", "|", "|", 1, 3},  {"abc", "ab", "bc", -7, -7},
                 {")(", "(", ")", -7, -7},     {"()", "", ")", -7, -7}};
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        const xstring_view text(c.text), open(c.open), close(c.close);
        i64 from = -7, to = -7;
        EXPECT_EQ(first_range_max_of(text.data, 0, static_cast<i64>(text.length) - 1, open.data,
                                     open.length, close.data, close.length, from, to),
                  c.from >= 0);
        EXPECT_EQ(from, c.from);
        EXPECT_EQ(to, c.to);
    }
}
