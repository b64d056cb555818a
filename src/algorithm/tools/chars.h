// More character classes, and case-insensitive comparison. ASCII only, whatever the locale; bytes
// are ordered as signed numbers.

#pragma once

#include <algorithm>
#include <functional>

#include "algorithm/str.h"
#include "algorithm/tools/byte_or_text.h"

namespace vor::algorithm::str {

// ---- one byte

constexpr bool is_lower(char c) {
    return c >= 'a' && c <= 'z';
}
constexpr bool is_upper(char c) {
    return c >= 'A' && c <= 'Z';
}
constexpr bool is_low_hex_num(char c) {
    return is_digit(c) || (c >= 'a' && c <= 'f');
}
constexpr bool is_upp_hex_num(char c) {
    return is_digit(c) || (c >= 'A' && c <= 'F');
}
constexpr bool is_oct_num(char c) {
    return c >= '0' && c <= '7';
}
constexpr bool is_bin_num(char c) {
    return c == '0' || c == '1';
}
constexpr bool is_printable_except_elws(char c) {
    return is_printable(c) || c == '\t' || c == '\n' || c == '\r';
}
constexpr bool is_ctrl(char c) {
    return !is_printable(c);
}
constexpr bool is_asc(char c) {
    return c >= 0;
}
inline constexpr auto& is_num = is_digit;
inline constexpr auto& is_hex_num = is_hex_digit;

// ---- all bytes of a text; for an empty one, both all_ and any_ are false

template <bool (*is)(char)>
bool all_are(const char* text, const u64& n) {
    return text && n && std::all_of(text, text + n, is);
}
template <bool (*is)(char)>
bool any_is(const char* text, const u64& n) {
    return text && std::any_of(text, text + n, is);
}
template <bool (*is)(char)>
bool none_is(const char* text, const u64& n) {
    return !any_is<is>(text, n);
}

inline constexpr auto& all_of_asc = all_are<is_asc>;
inline constexpr auto& any_of_asc = any_is<is_asc>;
inline constexpr auto& none_of_asc = none_is<is_asc>;
inline constexpr auto& all_of_printable = all_are<is_printable>;
inline constexpr auto& any_of_printable = any_is<is_printable>;
inline constexpr auto& none_of_printable = none_is<is_printable>;
inline constexpr auto& all_of_printable_except_elws = all_are<is_printable_except_elws>;
inline constexpr auto& any_of_printable_except_elws = any_is<is_printable_except_elws>;
inline constexpr auto& none_of_printable_except_elws = none_is<is_printable_except_elws>;
inline constexpr auto& all_of_alphet = all_are<is_alphet>;
inline constexpr auto& any_of_alphet = any_is<is_alphet>;
inline constexpr auto& none_of_alphet = none_is<is_alphet>;

// These two are true for an empty text.
inline bool is_lower(const char* text, const u64& n) {
    return n == 0 || all_are<is_lower>(text, n);
}
inline bool is_upper(const char* text, const u64& n) {
    return n == 0 || all_are<is_upper>(text, n);
}

// ---- case

// In place.
inline void to_lower(char& c) {
    c = to_lower(std::as_const(c));
}
inline void to_upper(char& c) {
    c = to_upper(std::as_const(c));
}
inline void to_lower(xstring& text) {
    for (u64 i = 0; i < text.length; ++i) to_lower(text.data[i]);
}
inline void to_upper(xstring& text) {
    for (u64 i = 0; i < text.length; ++i) to_upper(text.data[i]);
}

// Like compare, but ignores case. The first bytes that still differ are compared as they are: "a"
// comes after "B".
inline i64 ncompare(const char* a, const u64& alen, const char* b, const u64& blen) {
    const u64 common = std::min(alen, blen);
    u64 i = 0;
    while (i < common && to_lower(a[i]) == to_lower(b[i])) ++i;
    if (i == alen && i == blen) return 0;
    const bool greater = i < common ? a[i] > b[i] : alen > blen;
    return static_cast<i64>(i + 1) * (greater ? 1 : -1);
}
inline i64 ncompare(const xstring_view& a, const xstring_view& b) {
    return ncompare(a.data, a.length, b.data, b.length);
}

template <class Relation>
bool is_n(const byte_or_text& a, const byte_or_text& b) {
    return Relation()(ncompare(a, b), 0);
}

inline constexpr auto& is_eq_n = is_n<std::equal_to<>>;
inline constexpr auto& is_neq_n = is_n<std::not_equal_to<>>;
inline constexpr auto& is_lt_n = is_n<std::less<>>;
inline constexpr auto& is_lteq_n = is_n<std::less_equal<>>;
inline constexpr auto& is_gt_n = is_n<std::greater<>>;
inline constexpr auto& is_gteq_n = is_n<std::greater_equal<>>;

}  // namespace vor::algorithm::str
