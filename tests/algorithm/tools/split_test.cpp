#include "algorithm/tools/split.h"

#include <gtest/gtest.h>

#include "adt/tools/list.h"
#include "text.h"

using namespace vor::algorithm::str;
using vor::adt::list_v1;
using vor::adt::vector;

namespace {

std::string joined(const vector<xstring>& fields) {
    std::string all;
    for (const xstring& f : fields) all += "[" + std::string(f.data, f.length) + "]";
    return all;
}

// Where ranges or positions lie in a text.
std::string places(const char* text, const range_p& r) {
    return std::to_string(r.open - text) + "-" + std::to_string(r.close - text) + " ";
}
std::string places(const char* text, const char* at) {
    return std::to_string(at - text) + " ";
}
template <class T>
std::string places(const char* text, const vector<T>& found) {
    std::string all;
    for (const T& f : found) all += places(text, f);
    return all;
}
template <class T>
std::string places(const char* text, const list_v1<T>& found) {
    std::string all;
    for (auto* n = found.head; n; n = n->next) all += places(text, n->value);
    return all;
}

}  // namespace

TEST(split, at_the_bytes_of_a_set) {
    struct {
        const char *text, *set, *any, *none;
    } cases[] = {{"a,b;c", ";,", "[a][b][c]", "[][,][;]"},
                 {",;a,", ";,", "[][][a]", "[,;][,]"},
                 {"abc", ";,", "", "[][][]"},
                 {"abc", "", "", ""},
                 {"", ",", "", ""}};
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        xstring set(c.set);
        vector<xstring> any, none;
        split_any_of(xstring(c.text), set, any, false);
        split_none_of(xstring(c.text), set, none, false);
        EXPECT_EQ(joined(any), c.any);
        EXPECT_EQ(joined(none), c.none);
    }
}

TEST(split, between_neighbours) {
    vector<xstring> runs, kinds, none;
    split_adj_if("aabccc", runs, [](const char& a, const char& b) { return a != b; });
    EXPECT_EQ(joined(runs), "[aa][b][ccc]");
    split_ce(
        "ab\xc3\xa9"
        "cd",
        kinds);
    EXPECT_EQ(joined(kinds), "[ab][\xc3\xa9][cd]");
    split_ce("", none);
    EXPECT_EQ(none.size, 0);
}

TEST(split, points) {
    const char* const text = "a,bb;aaaa";
    vector<const char*> bytes, pairs, any, none;
    split_point(text, 9, 'a', bytes);
    EXPECT_EQ(places(text, bytes), "0 5 6 7 8 ");
    split_point(text, 9, "aa", 2, pairs);
    EXPECT_EQ(places(text, pairs), "5 7 ");

    // These calls sort a set of more than 16 bytes, unless the text is empty.
    char set[] = ";,zyxwvutsrqponm\x80";
    split_point_any_of(text, 9, set, 16, any);
    EXPECT_EQ(places(text, any), "1 4 ");
    split_point_any_of("", 0, set, 17, any);
    EXPECT_STREQ(set, ";,zyxwvutsrqponm\x80");
    split_point_none_of(text, 9, set, 17, none);
    EXPECT_EQ(places(text, none), "0 2 3 5 6 7 8 ");
    EXPECT_STREQ(set, "\x80,;mnopqrstuvwxyz");
}

TEST(split, ranges) {
    struct {
        const char *text, *open, *close, *ll, *rr, *ll_min, *rr_min;
    } cases[] = {
        {"(a)(b)", "(", ")", "0-2 3-5 ", "0-2 3-5 ", "0-2 3-5 ", "0-2 3-5 "},
        {"((a))", "(", ")", "0-3 ", "1-4 ", "1-3 ", "1-3 "},
        {"(a(b)", "(", ")", "0-4 ", "2-4 ", "2-4 ", "2-4 "},
        // The next range begins after the whole closing delimiter.
        {"abxbabba", "ab", "ba", "0-3 ", "4-6 ", "0-3 ", "4-6 "},
        {"abc", "(", ")", "", "", "", ""},
        {"", "(", ")", "", "", "", ""},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        const u64 n = std::strlen(c.text), o = std::strlen(c.open), e = std::strlen(c.close);
        vector<range_p> ll, rr, ll_min, rr_min;
        split_point_ll(c.text, n, c.open, o, c.close, e, ll);
        split_point_rr(c.text, n, c.open, o, c.close, e, rr);
        split_point_ll_min(c.text, n, c.open, o, c.close, e, ll_min);
        split_point_rr_min(c.text, n, c.open, o, c.close, e, rr_min);
        EXPECT_EQ(places(c.text, ll), c.ll);
        EXPECT_EQ(places(c.text, rr), c.rr);
        EXPECT_EQ(places(c.text, ll_min), c.ll_min);
        EXPECT_EQ(places(c.text, rr_min), c.rr_min);
    }
}

TEST(split, ranges_between_bytes_of_sets) {
    const char* const text = "a12b3 c4";
    char letters[] = "abc", digits[] = "1234";
    vector<range_p> ll_an, ll_na, rr_an, rr_na;
    split_point_ll_an_of(text, 8, letters, 3, digits, 4, ll_an);  // from a letter to a non-digit
    split_point_ll_na_of(text, 8, letters, 3, digits, 4, ll_na);  // from a non-letter to a digit
    split_point_rr_an_of(text, 8, letters, 3, digits, 4, rr_an);
    split_point_rr_na_of(text, 8, letters, 3, digits, 4, rr_na);
    EXPECT_EQ(places(text, ll_an), "0-3 ");
    EXPECT_EQ(places(text, ll_na), "1-2 4-7 ");
    EXPECT_EQ(places(text, rr_an), "3-6 ");
    EXPECT_EQ(places(text, rr_na), "2-4 5-7 ");
}

TEST(split, lists_get_ranges_found_from_the_end_in_front) {
    const char* const text = "(a)(b)";
    list_v1<range_p> ll, rr;
    ll.push_back({text, text});
    rr.push_back({text, text});
    split_point_ll(text, 6, "(", 1, ")", 1, ll);
    split_point_rr(text, 6, "(", 1, ")", 1, rr);
    EXPECT_EQ(places(text, ll), "0-0 0-2 3-5 ");
    EXPECT_EQ(places(text, rr), "0-2 3-5 0-0 ");
}

TEST(split, runs_of_at_least_k) {
    const char* const text = "baaacabaab";
    struct {
        u64 n, k;
        const char* runs;
    } cases[] = {{10, 2, "1-3 7-8 "},
                 {10, 1, "1-3 5-5 7-8 "},
                 {10, 0, "1-3 5-5 7-8 "},
                 {8, 1, "1-3 5-5 7-7 "},
                 {10, 4, ""},
                 {0, 1, ""}};
    for (auto& c : cases) {
        vector<range_p> runs;
        split_point_continous_at_least_k_max_of(text, c.n, 'a', c.k, runs);
        EXPECT_EQ(places(text, runs), c.runs) << c.n << " " << c.k;
    }
}
