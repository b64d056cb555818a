// Editing a text: replacing, erasing and trimming. Functions that replace or erase return false,
// and leave the text unchanged, if they find nothing; their arguments may be parts of the text.

#pragma once

#include <type_traits>

#include "algorithm/tools/byte_or_text.h"
#include "algorithm/tools/needle.h"
#include "algorithm/tools/split.h"

namespace vor::algorithm::str {

// ---- at given positions

// The bytes [from, to].
bool replace_from_to(xstring& text, const u64& from, const u64& to, const xstring_view& with);
inline bool erase_from_to(xstring& text, const u64& from, const u64& to) {
    return replace_from_to(text, from, to, "");
}

// The n bytes at every position. Positions point into the text, in ascending order, at least n
// bytes apart and n bytes before the end.
bool sp2arr(xstring& text, const u64& n, const adt::vector<const char*>& positions,
            const xstring_view& with);

// Every range, with its delimiters of the given lengths or, if keep is true, without them. Ranges
// are in the text, in ascending order, and don't overlap.
bool sp2arr(xstring& text, const adt::vector<range_p>& ranges, const u64& open_n,
            const u64& close_n, const xstring_view& with, const bool& keep);

// ---- occurrences of bytes and texts

enum class occurrence { first, last, all };
bool replace_found(xstring& text, occurrence which, const needle& what, const xstring_view& with);

template <occurrence which>
bool replace_text(xstring& text, const byte_or_text& what, const byte_or_text& with) {
    return replace_found(text, which, what, with);
}
template <occurrence which>
bool erase_text(xstring& text, const byte_or_text& what) {
    return replace_found(text, which, what, "");
}

inline bool replace(xstring& text, const byte_or_text& what, const byte_or_text& with) {
    return replace_found(text, occurrence::all, what, with);
}
inline bool erase(xstring& text, const byte_or_text& what) {
    return replace(text, what, "");
}
inline constexpr auto& replace_first = replace_text<occurrence::first>;
inline constexpr auto& replace_first_of = replace_first;
inline constexpr auto& replace_last = replace_text<occurrence::last>;
inline constexpr auto& replace_last_of = replace_last;
inline constexpr auto& erase_first = erase_text<occurrence::first>;
inline constexpr auto& erase_first_of = erase_first;
inline constexpr auto& erase_last = erase_text<occurrence::last>;
inline constexpr auto& erase_last_of = erase_last;

// Sorts the set if the text isn't empty and the set has more than 15 bytes, or more than 16 where
// all occurrences are erased or replaced by anything but a single byte.
template <occurrence which, side of_set>
bool replace_set(xstring& text, xstring& set, const byte_or_text& with) {
    const bool by_text = which == occurrence::all && with.length != 1;
    if (text.length) order_set(set.data, set.length, by_text ? 16 : 15);
    return replace_found(text, which, needle(set, of_set), with);
}
template <occurrence which, side of_set>
bool erase_set(xstring& text, xstring& set) {
    return replace_set<which, of_set>(text, set, "");
}

inline constexpr auto& replace_any_of = replace_set<occurrence::all, inside>;
inline constexpr auto& replace_none_of = replace_set<occurrence::all, outside>;
inline constexpr auto& replace_first_any_of = replace_set<occurrence::first, inside>;
inline constexpr auto& replace_first_none_of = replace_set<occurrence::first, outside>;
inline constexpr auto& replace_last_any_of = replace_set<occurrence::last, inside>;
inline constexpr auto& replace_last_none_of = replace_set<occurrence::last, outside>;
inline constexpr auto& erase_any_of = erase_set<occurrence::all, inside>;
inline constexpr auto& erase_none_of = erase_set<occurrence::all, outside>;
inline constexpr auto& erase_first_any_of = erase_set<occurrence::first, inside>;
inline constexpr auto& erase_first_none_of = erase_set<occurrence::first, outside>;
inline constexpr auto& erase_last_any_of = erase_set<occurrence::last, inside>;
inline constexpr auto& erase_last_none_of = erase_set<occurrence::last, outside>;

// ---- ranges between delimiters, with them or, if keep is true, without them

bool replace_found(xstring& text, range_rule rule, const delimiters& by, const xstring_view& with,
                   bool keep);

template <range_rule rule, auto& between = texts>
bool replace_range(xstring& text, const xstring_view& open, const xstring_view& close,
                   const xstring_view& with, const bool& keep) {
    return replace_found(text, rule, between(open, close), with, keep);
}
template <range_rule rule, auto& between = texts>
bool erase_range(xstring& text, const xstring_view& open, const xstring_view& close,
                 const bool& keep) {
    return replace_found(text, rule, between(open, close), "", keep);
}

inline constexpr auto& replace_range_ll = replace_range<range_rule::ll>;
inline constexpr auto& replace_range_lr = replace_range<range_rule::lr>;
inline constexpr auto& replace_range_rl = replace_range<range_rule::rl>;
inline constexpr auto& replace_range_rr = replace_range<range_rule::rr>;
inline constexpr auto& replace_range_max = replace_range<range_rule::lr>;
inline constexpr auto& replace_range_min = replace_range<range_rule::min>;
inline constexpr auto& replace_range_ll_an_of = replace_range<range_rule::ll, an_of>;
inline constexpr auto& replace_range_ll_na_of = replace_range<range_rule::ll, na_of>;
inline constexpr auto& replace_range_rr_an_of = replace_range<range_rule::rr, an_of>;
inline constexpr auto& replace_range_rr_na_of = replace_range<range_rule::rr, na_of>;
inline constexpr auto& erase_range_ll = erase_range<range_rule::ll>;
inline constexpr auto& erase_range_lr = erase_range<range_rule::lr>;
inline constexpr auto& erase_range_rl = erase_range<range_rule::rl>;
inline constexpr auto& erase_range_rr = erase_range<range_rule::rr>;
inline constexpr auto& erase_range_max = erase_range<range_rule::lr>;
inline constexpr auto& erase_range_min = erase_range<range_rule::min>;
inline constexpr auto& erase_range_ll_an_of = erase_range<range_rule::ll, an_of>;
inline constexpr auto& erase_range_ll_na_of = erase_range<range_rule::ll, na_of>;
inline constexpr auto& erase_range_rr_an_of = erase_range<range_rule::rr, an_of>;
inline constexpr auto& erase_range_rr_na_of = erase_range<range_rule::rr, na_of>;

// All ranges that a split_point_... lists. Delimiter is xstring& for sets, which may be sorted.
template <auto& split, class Delimiter = const xstring_view&>
bool replace_ranges(xstring& text, Delimiter open, Delimiter close, const xstring_view& with,
                    const bool& keep) {
    adt::vector<range_p> found;
    split(text.data, text.length, open.data, open.length, close.data, close.length, found);
    const bool sets = std::is_same_v<Delimiter, xstring&>;
    return sp2arr(text, found, sets ? 1 : open.length, sets ? 1 : close.length, with, keep);
}
template <auto& split, class Delimiter = const xstring_view&>
bool erase_ranges(xstring& text, Delimiter open, Delimiter close, const bool& keep) {
    return replace_ranges<split, Delimiter>(text, open, close, "", keep);
}

inline constexpr auto& replace_ranges_ll = replace_ranges<split_point_ll>;
inline constexpr auto& replace_ranges_rr = replace_ranges<split_point_rr>;
inline constexpr auto& replace_ranges_ll_min = replace_ranges<split_point_ll_min>;
inline constexpr auto& replace_ranges_ll_max = replace_ranges<split_point_ll_max>;
inline constexpr auto& replace_ranges_rr_min = replace_ranges<split_point_rr_min>;
inline constexpr auto& replace_ranges_rr_max = replace_ranges<split_point_rr_max>;
inline constexpr auto& erase_ranges_ll = erase_ranges<split_point_ll>;
inline constexpr auto& erase_ranges_rr = erase_ranges<split_point_rr>;

inline constexpr auto& replace_ranges_ll_an_of = replace_ranges<split_point_ll_an_of, xstring&>;
inline constexpr auto& replace_ranges_ll_na_of = replace_ranges<split_point_ll_na_of, xstring&>;
inline constexpr auto& replace_ranges_rr_an_of = replace_ranges<split_point_rr_an_of, xstring&>;
inline constexpr auto& replace_ranges_rr_na_of = replace_ranges<split_point_rr_na_of, xstring&>;
inline constexpr auto& erase_ranges_ll_an_of = erase_ranges<split_point_ll_an_of, xstring&>;
inline constexpr auto& erase_ranges_ll_na_of = erase_ranges<split_point_ll_na_of, xstring&>;
inline constexpr auto& erase_ranges_rr_an_of = erase_ranges<split_point_rr_an_of, xstring&>;
inline constexpr auto& erase_ranges_rr_na_of = erase_ranges<split_point_rr_na_of, xstring&>;

// ---- the delimiters of a range, not what lies between them

bool replace_delimiters(xstring& text, range_rule rule, const delimiters& by,
                        const xstring_view& new_open, const xstring_view& new_close);

template <range_rule rule>
bool replace_bdry(xstring& text, const xstring_view& open, const xstring_view& close,
                  const xstring_view& new_open, const xstring_view& new_close) {
    return replace_delimiters(text, rule, texts(open, close), new_open, new_close);
}
template <range_rule rule>
bool erase_bdry(xstring& text, const xstring_view& open, const xstring_view& close) {
    return replace_delimiters(text, rule, texts(open, close), "", "");
}

inline constexpr auto& replace_bdry_ll = replace_bdry<range_rule::ll>;
inline constexpr auto& replace_bdry_lr = replace_bdry<range_rule::lr>;
inline constexpr auto& replace_bdry_rl = replace_bdry<range_rule::rl>;
inline constexpr auto& replace_bdry_rr = replace_bdry<range_rule::rr>;
inline constexpr auto& replace_bdry_max = replace_bdry<range_rule::lr>;
inline constexpr auto& replace_bdry_min = replace_bdry<range_rule::min>;
inline constexpr auto& erase_bdry_ll = erase_bdry<range_rule::ll>;
inline constexpr auto& erase_bdry_lr = erase_bdry<range_rule::lr>;
inline constexpr auto& erase_bdry_rl = erase_bdry<range_rule::rl>;
inline constexpr auto& erase_bdry_rr = erase_bdry<range_rule::rr>;
inline constexpr auto& erase_bdry_max = erase_bdry<range_rule::lr>;
inline constexpr auto& erase_bdry_min = erase_bdry<range_rule::min>;

// ---- runs of two or more equal bytes

// With keep, the first and the last byte of a run stay.
inline bool replace_continous(xstring& text, const char& byte, const xstring_view& with,
                              const bool& keep) {
    adt::vector<range_p> runs;
    split_point_continous_at_least_k_max_of(text.data, text.length, byte, 2, runs);
    return sp2arr(text, runs, 1, 1, with, keep);
}
inline bool compress_continous(xstring& text, const char& byte) {
    return replace_continous(text, byte, {&byte, 1}, false);
}

// ---- the ends of a text

enum class ends { left, right, both };

// Removes bytes inside (or outside) a set from the ends.
void trim_set(xstring& text, ends where, const xstring_view& set, side of_set);

template <ends where, side of_set>
void trim_bytes(xstring& text, const byte_or_text& set) {
    trim_set(text, where, set, of_set);
}

inline constexpr auto& trim_l = trim_bytes<ends::left, inside>;
inline constexpr auto& trim_r = trim_bytes<ends::right, inside>;
inline constexpr auto& trim = trim_bytes<ends::both, inside>;
inline constexpr auto& trim_quot = trim;
inline constexpr auto& trim_l_any_of = trim_l;
inline constexpr auto& trim_r_any_of = trim_r;
inline constexpr auto& trim_any_of = trim;
inline constexpr auto& trim_l_none_of = trim_bytes<ends::left, outside>;
inline constexpr auto& trim_r_none_of = trim_bytes<ends::right, outside>;
inline constexpr auto& trim_none_of = trim_bytes<ends::both, outside>;

// Spaces, then tabs: a space after a leading tab stays.
inline void trim_ws(xstring& text) {
    trim(text, ' ');
    trim(text, '\t');
}

// Removes what is before the first marker, or after the last, and without keep the marker, too.
void trim_l_util(xstring& text, const xstring_view& marker, const bool& keep);
void trim_r_util(xstring& text, const xstring_view& marker, const bool& keep);
inline void trim_util(xstring& text, const xstring_view& left, const xstring_view& right,
                      const bool& keep) {
    trim_l_util(text, left, keep);
    trim_r_util(text, right, keep);
}

// Erases from the first opening to the last closing delimiter.
inline void trim_btw(xstring& text, const xstring_view& open, const xstring_view& close,
                     const bool& keep) {
    erase_range_lr(text, open, close, keep);
}

}  // namespace vor::algorithm::str
