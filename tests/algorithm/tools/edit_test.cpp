#include "algorithm/tools/edit.h"

#include <gtest/gtest.h>

#include <functional>

#include "text.h"

using namespace vor::algorithm::str;

namespace {

struct edit_case {
    const char* text;
    std::function<bool(xstring&)> change;
    const char* result;  // null: returns false, the text is unchanged
};

void check(std::initializer_list<edit_case> cases) {
    int row = 0;
    for (const edit_case& c : cases) {
        SCOPED_TRACE("row " + std::to_string(row++) + ": " + c.text);
        xstring text(c.text);
        EXPECT_EQ(c.change(text), c.result != nullptr);
        EXPECT_EQ(text, c.result ? c.result : c.text);
        EXPECT_EQ(text.data[text.length], 0);
    }
}

}  // namespace

TEST(edit, places) {
    check({
        {"abcdef", [](auto& t) { return replace_from_to(t, 1, 3, "XY"); }, "aXYef"},
        {"abcdef", [](auto& t) { return replace_from_to(t, 1, 3, "XYZ"); }, "aXYZef"},
        {"abcdef", [](auto& t) { return replace_from_to(t, 1, 1, "XYZ"); }, "aXYZcdef"},
        {"abcdef", [](auto& t) { return replace_from_to(t, 2, 1, "XYZ"); }, nullptr},
        {"abcdef", [](auto& t) { return replace_from_to(t, 1, 6, "XYZ"); }, nullptr},
        {"abc", [](auto& t) { return replace_from_to(t, 1, 1, t); }, "aabcc"},
        {"abcdef", [](auto& t) { return erase_from_to(t, 0, 0); }, "bcdef"},
        {"", [](auto& t) { return erase_from_to(t, 0, 0); }, nullptr},
    });
}

TEST(edit, bytes_and_texts) {
    xstring none, xy("xy");
    check({
        {"banana", [](auto& t) { return replace(t, 'a', 'a'); }, "banana"},
        {"banana", [](auto& t) { return replace(t, t.data[1], 'o'); }, "bonono"},
        {"banana", [](auto& t) { return replace(t, 'n', "--"); }, "ba--a--a"},
        {"banana", [](auto& t) { return erase(t, "an"); }, "ba"},
        {"aaa", [](auto& t) { return replace(t, "aa", "b"); }, "ba"},
        {"aaa", [](auto& t) { return replace(t, "", "b"); }, nullptr},
        {"banana", [](auto& t) { return replace_last(t, "ana", ""); }, "ban"},
        {"banana", [](auto& t) { return replace_first_of(t, 'a', 'o'); }, "bonana"},
        {"banana", [](auto& t) { return erase_last_of(t, 'n'); }, "banaa"},
        {"banana", [](auto& t) { return erase_first(t, "x"); }, nullptr},
        {"axbyc", [&](auto& t) { return replace_any_of(t, xy, "12"); }, "a12b12c"},
        {"axbyc", [&](auto& t) { return replace_none_of(t, xy, '.'); }, ".x.y."},
        {"axbyc", [&](auto& t) { return replace_last_any_of(t, xy, ""); }, "axbc"},
        {"xyc", [&](auto& t) { return erase_first_none_of(t, xy); }, "xy"},
        {"xyc", [&](auto& t) { return erase_none_of(t, none); }, nullptr},
        {"", [&](auto& t) { return erase_none_of(t, xy); }, nullptr},
    });
}

TEST(edit, sets_come_back_in_order_when_they_are_large) {
    const xstring falling("ponmlkjihgfedcba");  // 16 bytes
    xstring text("a"), set(falling);
    replace_any_of(text, set, "aa");
    EXPECT_EQ(set, falling);
    replace_first_any_of(text, set, "a");
    EXPECT_EQ(set, "abcdefghijklmnop");
    set = falling;
    replace_any_of(text, set, 'a');
    EXPECT_EQ(set, "abcdefghijklmnop");
}

TEST(edit, ranges) {
    xstring letters("abc"), digits("123");
    const auto ll = [](bool keep) {
        return [=](xstring& t) { return replace_range_ll(t, "(", ")", "X", keep); };
    };
    check({
        {"a(b)c(d)e", ll(true), "a(X)c(d)e"},
        {"a(b)c(d)e", ll(false), "aXc(d)e"},
        {"a()b", ll(true), "a(X)b"},
        {"a)b(", ll(false), nullptr},
        {"a(b)c(d)e", [](auto& t) { return replace_range_max(t, "(", ")", "X", true); }, "a(X)e"},
        {"a(b)c(d)e", [](auto& t) { return erase_range_rr(t, "(", ")", false); }, "a(b)ce"},
        {"((a)(b))", [](auto& t) { return erase_range_min(t, "(", ")", true); }, "(())"},
        {"a(b)c(d)e", [](auto& t) { return replace_ranges_ll(t, "(", ")", "X", true); },
         "a(X)c(X)e"},
        {"a(b)c(d)e", [](auto& t) { return replace_ranges_ll(t, "(", ")", "X", false); }, "aXcXe"},
        {"(a(b)", [](auto& t) { return erase_ranges_ll(t, "(", ")", false); }, ""},
        {"(a(b)", [](auto& t) { return erase_ranges_rr(t, "(", ")", false); }, "(a"},
        {"<<a>><<b>>", [](auto& t) { return replace_ranges_ll(t, "<<", ">>", "X", true); },
         "<<X>><<X>>"},
        // Delimiters that share bytes: the second range would begin in the first.
        {"abxbab..ba", [](auto& t) { return erase_ranges_ll(t, "ab", "ba", false); }, "b..ba"},
        {"1a2b", [&](auto& t) { return replace_range_ll_an_of(t, letters, digits, "X", false); },
         "1X"},
        {"-a2b1", [&](auto& t) { return replace_ranges_ll_na_of(t, letters, digits, "X", true); },
         "-X2b1"},
        {"a(b)c", [](auto& t) { return replace_bdry_ll(t, "(", ")", "[[", "]]"); }, "a[[b]]c"},
        {"a(b)c", [](auto& t) { return erase_bdry_lr(t, "(", ")"); }, "abc"},
        {"a(bc", [](auto& t) { return erase_bdry_rl(t, "(", ")"); }, nullptr},
    });
}

TEST(edit, runs) {
    check({
        {"aaabaa", [](auto& t) { return compress_continous(t, 'a'); }, "aba"},
        {"abc", [](auto& t) { return compress_continous(t, 'a'); }, nullptr},
        {"xaaay", [](auto& t) { return replace_continous(t, 'a', "-", true); }, "xa-ay"},
        {"xaay", [](auto& t) { return replace_continous(t, 'a', "-", true); }, "xa-ay"},
        {"xaaay", [](auto& t) { return replace_continous(t, 'a', "-", false); }, "x-y"},
    });
}

TEST(edit, trims) {
    struct {
        const char* text;
        void (*change)(xstring&);
        const char* result;
    } cases[] = {
        {"--a-b--", [](xstring& t) { trim(t, '-'); }, "a-b"},
        {"--a-b--", [](xstring& t) { trim_l(t, '-'); }, "a-b--"},
        {"--a-b--", [](xstring& t) { trim_r(t, '-'); }, "--a-b"},
        {"---", [](xstring& t) { trim_r(t, '-'); }, ""},
        {"", [](xstring& t) { trim(t, '-'); }, ""},
        {"\t x ", trim_ws, " x"},
        {"-+a+b", [](xstring& t) { trim_any_of(t, "+-"); }, "a+b"},
        {"-+a+b", [](xstring& t) { trim_none_of(t, "+-"); }, "-+a+"},
        {"ab", [](xstring& t) { trim_l_any_of(t, ""); }, "ab"},
        {"ab", [](xstring& t) { trim_l_none_of(t, ""); }, ""},
        {"a.b.c", [](xstring& t) { trim_l_util(t, ".", false); }, "b.c"},
        {"a.b.c", [](xstring& t) { trim_l_util(t, ".", true); }, ".b.c"},
        {"a.b.c", [](xstring& t) { trim_r_util(t, ".", false); }, "a.b"},
        {"a.b.c", [](xstring& t) { trim_r_util(t, ".", true); }, "a.b."},
        {"a.b.c", [](xstring& t) { trim_util(t, "", "x", false); }, "a.b.c"},
        {"a(b)c", [](xstring& t) { trim_btw(t, "(", ")", false); }, "ac"},
        {"a(b)c", [](xstring& t) { trim_btw(t, "(", ")", true); }, "a()c"},
        {")a(", [](xstring& t) { trim_btw(t, "(", ")", false); }, ")a("},
    };
    int row = 0;
    for (auto& c : cases) {
        SCOPED_TRACE("row " + std::to_string(row++));
        xstring text(c.text);
        c.change(text);
        EXPECT_EQ(text, c.result);
    }
}
