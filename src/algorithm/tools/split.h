// Splitting texts into fields, and listing the positions of separators, ranges and runs. Outputs
// are vectors or list_v1s; they are appended to, never cleared. Sets of more than 16 bytes are
// sorted unless the text is empty.

#pragma once

#include <algorithm>

#include "adt/vector.h"
#include "algorithm/tools/byte_or_text.h"
#include "algorithm/tools/needle.h"

namespace vor::algorithm::str {

// ---- fields, by the rules of split in algorithm/str.h

template <class Out>
void split(const char* text, const u64& n, const byte_or_text& separator, Out& out,
           const bool& skip_empty) {
    split_at({text, n}, needle(separator), out, skip_empty);
}

template <side of_set>
inline constexpr auto split_by_set =
    [](const xstring_view& text, xstring& set, auto& out, const bool& skip_empty) {
        if (text.length) order_set(set.data, set.length, 16);
        split_at(text, needle(set, of_set), out, skip_empty);
    };
inline constexpr auto& split_any_of = split_by_set<inside>;
inline constexpr auto& split_none_of = split_by_set<outside>;

// Cuts between two adjacent bytes wherever part returns true.
template <class Out>
void split_adj_if(const xstring_view& text, Out& out, bool (*part)(const char&, const char&)) {
    u64 from = 0;
    for (u64 i = 1; i <= text.length; ++i) {
        if (i < text.length && !part(text.data[i - 1], text.data[i])) continue;
        out.push_back(typename Out::value_type(xstring_view(text.data + from, i - from)));
        from = i;
    }
}

// Alternating runs of ASCII and of other bytes.
template <class Out>
void split_ce(const xstring_view& text, Out& out) {
    split_adj_if(text, out, [](const char& a, const char& b) { return (a < 0) != (b < 0); });
}

// ---- positions of separators

template <class Out>
void split_point(const char* text, const u64& n, const char* pattern, const u64& m, Out& out) {
    each_occurrence({text, n}, needle(xstring_view(pattern, m)),
                    [&](u64 at) { out.push_back(text + at); });
}
template <class Out>
void split_point(const char* text, const u64& n, const char& byte, Out& out) {
    split_point(text, n, &byte, 1, out);
}

template <side of_set>
inline constexpr auto set_points = [](const char* text, const u64& n, char* set, const u64& m,
                                      auto& out) {
    if (n) order_set(set, m, 16);
    each_occurrence({text, n}, needle({set, m}, of_set), [&](u64 at) { out.push_back(text + at); });
};
inline constexpr auto& split_point_any_of = set_points<inside>;
inline constexpr auto& split_point_none_of = set_points<outside>;

// ---- ranges between delimiters, and runs

// The first byte of each delimiter; for a run, its first and its last byte.
struct range_p {
    const char* open;
    const char* close;
};

// Successive ranges of a rule, in text order, at most `most`. Rules that begin at the end of the
// text choose them from there.
adt::vector<range_p> find_ranges(const xstring_view& text, range_rule rule, const delimiters& by,
                                 u64 most = ~u64{0});

constexpr bool from_the_end(range_rule rule) {
    return rule == range_rule::rr || rule == range_rule::rr_min;
}

// Appends the ranges, but those searched from the end go to the front of a list.
template <class Out>
void add_ranges(const adt::vector<range_p>& found, range_rule rule, Out& out) {
    if constexpr (requires { out.push_front(range_p()); }) {
        if (from_the_end(rule)) {
            for (u64 i = found.size; i > 0; --i) out.push_front(found[i - 1]);
            return;
        }
    }
    for (const range_p& r : found) out.push_back(r);
}

template <range_rule rule>
inline constexpr auto split_ranges = [](const char* text, const u64& n, const char* open,
                                        const u64& open_n, const char* close, const u64& close_n,
                                        auto& out) {
    add_ranges(find_ranges({text, n}, rule, texts({open, open_n}, {close, close_n})), rule, out);
};
inline constexpr auto& split_point_ll = split_ranges<range_rule::ll>;
inline constexpr auto& split_point_rr = split_ranges<range_rule::rr>;
inline constexpr auto& split_point_ll_min = split_ranges<range_rule::ll_min>;
inline constexpr auto& split_point_ll_max = split_point_ll;
inline constexpr auto& split_point_rr_min = split_ranges<range_rule::rr_min>;
inline constexpr auto& split_point_rr_max = split_point_rr;

template <range_rule rule, auto& between>
inline constexpr auto split_ranges_by_sets = [](const char* text, const u64& n, char* open,
                                                const u64& open_n, char* close, const u64& close_n,
                                                auto& out) {
    if (n && std::max(open_n, close_n) > 16) {
        order_set(open, open_n, 0);
        order_set(close, close_n, 0);
    }
    add_ranges(find_ranges({text, n}, rule, between({open, open_n}, {close, close_n})), rule, out);
};
inline constexpr auto& split_point_ll_an_of = split_ranges_by_sets<range_rule::ll, an_of>;
inline constexpr auto& split_point_ll_na_of = split_ranges_by_sets<range_rule::ll, na_of>;
inline constexpr auto& split_point_rr_an_of = split_ranges_by_sets<range_rule::rr, an_of>;
inline constexpr auto& split_point_rr_na_of = split_ranges_by_sets<range_rule::rr, na_of>;

// Every whole run of the byte that is at least k long.
template <class Out>
void split_point_continous_at_least_k_max_of(const char* text, const u64& n, const char& byte,
                                             const u64& k, Out& out) {
    u64 length = 0;
    for (u64 i = 0; i < n; ++i) {
        length = text[i] == byte ? length + 1 : 0;
        const bool ends = length && (i + 1 == n || text[i + 1] != byte);
        if (ends && length >= k) out.push_back({text + i + 1 - length, text + i});
    }
}

}  // namespace vor::algorithm::str
