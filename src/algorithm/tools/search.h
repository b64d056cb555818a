// Positions of bytes and texts, and ranges between two delimiters: in a window [begin, end], both
// inclusive, or in a whole text. -1 means not found.

#pragma once

#include <concepts>

#include "algorithm/tools/byte_or_text.h"
#include "algorithm/tools/needle.h"

namespace vor::algorithm {

// ---- in a window

// The searches of adt/find.h, called with their element type: first<char>.
template <std::same_as<char> T>
i64 first(const T* text, i64 begin, i64 end, const T* pattern, u64 n) {
    return algorithm::first(text, begin, end, pattern, n);
}
template <std::same_as<char> T>
i64 last(const T* text, i64 begin, i64 end, const T* pattern, u64 n) {
    return algorithm::last(text, begin, end, pattern, n);
}

template <std::same_as<char> T>
i64 first_any_of(const T* text, i64 begin, i64 end, const T* set, u64 n) {
    return str::needle({set, n}, str::inside).first(text, begin, end);
}
template <std::same_as<char> T>
i64 first_none_of(const T* text, i64 begin, i64 end, const T* set, u64 n) {
    return str::needle({set, n}, str::outside).first(text, begin, end);
}
template <std::same_as<char> T>
i64 last_any_of(const T* text, i64 begin, i64 end, const T* set, u64 n) {
    return str::needle({set, n}, str::inside).last(text, begin, end);
}
template <std::same_as<char> T>
i64 last_none_of(const T* text, i64 begin, i64 end, const T* set, u64 n) {
    return str::needle({set, n}, str::outside).last(text, begin, end);
}

// The same, for a set in ascending order.
template <std::same_as<char> T>
i64 first_any_of_s(const T* text, i64 begin, i64 end, const T* set, u64 n) {
    return first_any_of(text, begin, end, set, n);
}
template <std::same_as<char> T>
i64 first_none_of_s(const T* text, i64 begin, i64 end, const T* set, u64 n) {
    return first_none_of(text, begin, end, set, n);
}

// from and to: the starts of the delimiters. False, and both unchanged, if there is no such range.
template <str::range_rule rule>
bool range_of(const char* text, i64 begin, i64 end, const char* open, u64 open_n, const char* close,
              u64 close_n, i64& from, i64& to) {
    return str::find_range(text, begin, end, rule, str::texts({open, open_n}, {close, close_n}),
                           from, to);
}

inline constexpr auto& range_min_of = range_of<str::range_rule::min>;
inline constexpr auto& first_range_min_of = range_of<str::range_rule::ll_min>;
inline constexpr auto& first_range_max_of = range_of<str::range_rule::ll>;
inline constexpr auto& last_range_min_of = range_of<str::range_rule::rr_min>;
inline constexpr auto& last_range_max_of = range_of<str::range_rule::rr>;

}  // namespace vor::algorithm

namespace vor::algorithm::str {

// ---- in a whole text

// A function of a text and of what to look for in it. Texts come as xstrings or views, or as
// pointers with their lengths; the function decides whether it looks for a byte, a text or either.
template <class Answer>
struct question {
    Answer answer;

    auto operator()(const xstring_view& text, const auto& what) const { return answer(text, what); }
    auto operator()(const char* text, const u64& n, const char& byte) const {
        return answer({text, n}, byte);
    }
    auto operator()(const char* text, const u64& n, const char* what, const u64& m) const {
        return answer({text, n}, xstring_view(what, m));
    }
};
template <class Answer>
question(Answer) -> question<Answer>;

inline constexpr question first_of{
    [](const xstring_view& text, const byte_or_text& what) { return needle(what).first(text); }};
inline constexpr question last_of{
    [](const xstring_view& text, const byte_or_text& what) { return needle(what).last(text); }};
inline constexpr question first_not_of{[](const xstring_view& text, const char& byte) {
    return needle({&byte, 1}, outside).first(text);
}};
inline constexpr question last_not_of{[](const xstring_view& text, const char& byte) {
    return needle({&byte, 1}, outside).last(text);
}};

inline constexpr auto& first = first_of;
inline constexpr auto& last = last_of;
inline constexpr auto& find_last = last_of;
inline constexpr auto& rfind = last_of;
inline i64 find_first(const char* text, const u64& n, const char* pattern, const u64& m) {
    return first(text, n, pattern, m);
}

inline constexpr question contain{
    [](const xstring_view& text, const byte_or_text& what) { return first_of(text, what) >= 0; }};
inline constexpr question any_not_of{
    [](const xstring_view& text, const char& byte) { return first_not_of(text, byte) >= 0; }};

u64 count_bytes(const xstring_view& text, char byte);
inline constexpr question count_of{count_bytes};
inline constexpr question count_not_of{[](const xstring_view& text, const char& byte) {
    return text.data ? text.length - count_bytes(text, byte) : 0;
}};

// The standard library has these names too. As functions they can be overloaded, so a program can
// use both namespaces. For an empty text, both all_of and any_of are false.
inline bool any_of(const xstring_view& text, const char& byte) {
    return contain(text, byte);
}
inline bool any_of(const char* text, const u64& n, const char& byte) {
    return contain(text, n, byte);
}
inline bool none_of(const xstring_view& text, const char& byte) {
    return !contain(text, byte);
}
inline bool none_of(const char* text, const u64& n, const char& byte) {
    return !contain(text, n, byte);
}
inline bool all_of(const xstring_view& text, const char& byte) {
    return contain(text, byte) && !any_not_of(text, byte);
}
inline bool all_of(const char* text, const u64& n, const char& byte) {
    return all_of({text, n}, byte);
}
inline i64 find_end(const xstring_view& text, const xstring_view& pattern) {
    return last(text, pattern);
}

inline bool starts_with(const xstring_view& text, const char* start, const u64& n) {
    return starts_with(text, xstring_view(start, n));
}
inline bool starts_with(const xstring_view& text, const char& byte) {
    return starts_with(text, &byte, 1);
}
inline bool ends_with(const xstring_view& text, const char* end, const u64& n) {
    return ends_with(text, xstring_view(end, n));
}
inline bool ends_with(const xstring_view& text, const char& byte) {
    return ends_with(text, &byte, 1);
}
inline constexpr bool (&start_with)(const xstring_view&, const char&) = starts_with;
inline constexpr bool (&end_with)(const xstring_view&, const char&) = ends_with;

// The first or last byte inside or outside a set. Sorts a set of more than 15 bytes.
template <i64 (needle::*search)(const xstring_view&) const, side of_set>
struct set_search {
    i64 operator()(const char* text, const u64& n, char* set, const u64& m) const {
        order_set(set, m, 15);
        return (needle({set, m}, of_set).*search)({text, n});
    }
    i64 operator()(const xstring_view& text, xstring& set) const {
        return (*this)(text.data, text.length, set.data, set.length);
    }
};

inline constexpr set_search<&needle::first, inside> first_any_of{};
inline constexpr set_search<&needle::first, outside> first_none_of{};
inline constexpr set_search<&needle::last, inside> last_any_of{};
inline constexpr set_search<&needle::last, outside> last_none_of{};

// ---- ranges in a whole text

// from is the first byte of the opening delimiter, to the last one of the closing delimiter.
template <range_rule rule, auto& find>
bool range(const xstring_view& text, const xstring_view& open, const xstring_view& close, i64& from,
           i64& to) {
    if (text.length == 0 && rule != range_rule::rl) from = to = -1;
    if (!find(text.data, 0, static_cast<i64>(text.length) - 1, rule, texts(open, close), from, to))
        return false;
    to += static_cast<i64>(close.length) - 1;
    return true;
}

// If there is no such range, these still store what find_ends found, -1 for a missing delimiter.
inline constexpr auto& range_ll = range<range_rule::ll, find_ends>;
inline constexpr auto& range_lr = range<range_rule::lr, find_ends>;
inline constexpr auto& range_rl = range<range_rule::rl, find_ends>;
inline constexpr auto& range_rr = range<range_rule::rr, find_ends>;
inline constexpr auto& range_max = range_lr;

// If there is none, these leave both unchanged, or set them to -1 for an empty text.
inline constexpr auto& range_min = range<range_rule::min, find_range>;
inline constexpr auto& first_range_min = range<range_rule::ll_min, find_range>;
inline constexpr auto& first_range_max = range<range_rule::ll, find_range>;
inline constexpr auto& last_range_min = range<range_rule::rr_min, find_range>;
inline constexpr auto& last_range_max = range<range_rule::rr, find_range>;

}  // namespace vor::algorithm::str
