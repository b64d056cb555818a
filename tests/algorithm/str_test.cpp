#include "algorithm/str.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "adt/tools/list.h"
#include "adt/vector.h"
#include "text.h"

using namespace vor::algorithm;
using vor::adt::list_v1;
using vor::adt::vector;
using vor::adt::string::xstring;
using vor::adt::string::xstring_view;

namespace {

// A copy in an allocation of exactly its size: a read beyond the text is caught.
struct exact {
    u64 length;
    std::unique_ptr<char[]> owned;
    const char* data;

    explicit exact(const std::string& s)
        : length(s.size()), owned(new char[length]), data(owned.get()) {
        s.copy(owned.get(), length);
    }
    operator xstring_view() const { return {data, length}; }
};

template <class Fields>
std::string joined(const Fields& fields) {
    std::string all;
    for (const auto& f : fields) all += "[" + std::string(f.data, f.length) + "]";
    return all;
}

// The same order, byte by byte.
i64 compare_slowly(const std::string& a, const std::string& b) {
    const u64 common = std::min(a.size(), b.size());
    for (u64 i = 0; i < common; ++i) {
        if (a[i] != b[i]) return (static_cast<i64>(i) + 1) * (a[i] < b[i] ? -1 : 1);
    }
    if (a.size() == b.size()) return 0;
    return (static_cast<i64>(common) + 1) * (a.size() < b.size() ? -1 : 1);
}

}  // namespace

TEST(str, compare_orders_signed_bytes_and_tells_where_texts_part) {
    struct {
        const char *a, *b;
        i64 result;
    } cases[] = {{"ab", "abc", -3}, {"abc", "ab", 3}, {"abd", "abc", 3},   {"", "x", -1},
                 {"", "", 0},       {"a", "a", 0},    {"\x80", "\x7f", -1}};
    for (auto& c : cases) EXPECT_EQ(str::compare(xstring_view(c.a), xstring_view(c.b)), c.result);

    // Every position of a difference and every length, around the steps of eight bytes.
    const std::string text = "0123456789abcdefghijklmnopq";
    for (u64 n = 0; n <= text.size(); ++n) {
        const std::string a = text.substr(0, n);
        for (u64 at = 0; at < text.size(); ++at) {
            std::string b = text;
            b[at] = '\x90';
            b.back() = 'X';
            const i64 result = str::compare(exact(a), exact(b));
            EXPECT_EQ(result, compare_slowly(a, b));
            EXPECT_EQ(str::compare(exact(b), exact(a)), -result);
        }
    }
}

TEST(str, first_and_last_occurrence_within_a_range) {
    const std::string long_one = "b" + std::string(299, 'a');
    struct {
        std::string text;
        i64 begin, end;
        std::string pattern;
        i64 first, last;
    } cases[] = {
        {"aaa", 0, 2, "aa", 0, 1},
        {"abcabcabc", 2, 5, "abc", 3, 3},
        {"abcabcabc", 4, 6, "abc", -1, -1},
        {"abcabcabc", 0, 8, "abc", 0, 6},
        {"abcabcabc", 1, 7, "abc", 3, 3},
        {"abc", 0, 2, "abc", 0, 0},
        {"abc", 0, 2, "abcd", -1, -1},
        {"abc", 0, 2, "", -1, -1},
        {"abc", 1, 0, "b", -1, -1},
        {"", 0, -1, "b", -1, -1},
        {long_one + "c", 0, 300, long_one, 0, 0},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text + " / " + c.pattern);
        const exact text(c.text), pattern(c.pattern);
        EXPECT_EQ(first(text.data, c.begin, c.end, pattern.data, pattern.length), c.first);
        EXPECT_EQ(last(text.data, c.begin, c.end, pattern.data, pattern.length), c.last);
    }
}

TEST(str, split) {
    struct {
        const char *text, *separator, *fields, *without_empty;
    } cases[] = {
        {"a,b", ",", "[a][b]", "[a][b]"},
        {"a,b,", ",", "[a][b]", "[a][b]"},
        {",,", ",", "[][]", ""},
        {",a", ",", "[][a]", "[a]"},
        {"a::::b", "::", "[a][][b]", "[a][b]"},
        {"a:::b", "::", "[a][:b]", "[a][:b]"},
        {"abc", ",", "", ""},
        {"", ",", "", ""},
        {"abc", "", "", ""},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        const exact text(c.text);
        vector<xstring> copies;
        str::split(text, c.separator, copies, false);
        EXPECT_EQ(joined(copies), c.fields);
        vector<xstring_view> views;
        str::split(text, c.separator, views, true);
        EXPECT_EQ(joined(views), c.without_empty);
        if (std::strlen(c.separator) != 1) continue;
        list_v1<xstring_view> list;
        str::split(text, c.separator[0], list, false);
        EXPECT_EQ(list.count, copies.size);
    }
}

TEST(str, grouping_puts_separators_between_groups) {
    struct {
        const char* text;
        u64 n;
        const char* result;
    } cases[] = {{"abcdefg", 2, "ab-cd-ef-g"},
                 {"abcdef", 2, "ab-cd-ef"},
                 {"a", 2, "a"},
                 {"ab", 2, "ab"},
                 {"abc", 0, "abc"},
                 {"", 3, ""}};
    for (auto& c : cases) EXPECT_EQ(str::split(c.text, c.n, "-"), c.result);
}

TEST(str, ends_with) {
    EXPECT_TRUE(str::ends_with("table.csv", ".csv"));
    EXPECT_TRUE(str::ends_with("", ""));
    EXPECT_FALSE(str::ends_with("csv", ".csv"));
    EXPECT_FALSE(str::ends_with("table.csv", ".cs"));
}

TEST(str, classes_and_case_know_ascii_only) {
    for (int i = -128; i < 128; ++i) {
        const char c = static_cast<char>(i);
        const bool lower = i >= 'a' && i <= 'z', upper = i >= 'A' && i <= 'Z';
        EXPECT_EQ(str::is_alphet(c), lower || upper) << i;
        EXPECT_EQ(str::is_printable(c), i >= 32 && i < 127) << i;
        EXPECT_EQ(str::to_lower(c), upper ? i + 32 : i);
        EXPECT_EQ(str::to_upper(c), lower ? i - 32 : i);
    }
}

TEST(str, hex_text) {
    EXPECT_EQ(str::hex_from_raw("A\xff", 2, "\\x"), "\\x41\\xff");
    EXPECT_EQ(str::hex_from_raw("A\xff", 2, ""), "41ff");
    EXPECT_EQ(str::hex_from_raw(nullptr, 0, "0x"), "");
    struct {
        const char* hex;
        bool valid;
        const char* written;
    } cases[] = {
        {"414", true, "A??"}, {"4aFf", true, "J\xff?"}, {"414G", false, "A??"}, {"", true, "???"}};
    for (auto& c : cases) {
        char out[4] = "???";
        EXPECT_EQ(str::hex_to_raw(out, exact(c.hex)), c.valid) << c.hex;
        EXPECT_STREQ(out, c.written) << c.hex;
    }
}

TEST(str, hex_dump) {
    struct {
        const char* text;
        bool shown;
        const char* dump;
    } cases[] = {
        {"abc", true, "61 62 63     abc\n"},
        {"abcd\n", true, "61 62 63 64  abcd\n0a           .\n"},
        {"abcd", false, "61 62 63 64\n"},
        {"", true, ""},
    };
    for (auto& c : cases) {
        xstring s(c.text);
        str::hex_mode_str(s, 2, 2, 1, 2, c.shown);
        EXPECT_EQ(s, c.dump);
    }
}
