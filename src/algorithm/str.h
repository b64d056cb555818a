// The text library: character classes, searching, splitting, hexadecimal text. ASCII only, whatever
// the locale. Outputs are appended to, never cleared. algorithm/tools has more.

#pragma once

#include "adt/compare.h"
#include "adt/find.h"
#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::algorithm::str {

using adt::string::xstring;
using adt::string::xstring_view;

// ---- characters

constexpr bool is_printable(char c) {
    return c >= 0x20 && c <= 0x7e;
}
constexpr bool is_alphet(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool is_hex_digit(char c) {
    return is_digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}
constexpr bool is_space(char c) {  // line feeds and the like, too
    return c == ' ' || (c >= '\t' && c <= '\r');
}
constexpr char to_lower(const char& c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr char to_upper(const char& c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}

// ---- numbers, as strtof and strtod read them

float to_float(const char* text);
double to_double(const char* text);

// ---- searching

// Position of the first occurrence, -1 when there is none; an empty pattern has none.
inline i64 find_first(const xstring_view& text, const xstring_view& pattern) {
    return first(text.data, 0, static_cast<i64>(text.length) - 1, pattern.data, pattern.length);
}

inline bool starts_with(const xstring_view& text, const xstring_view& start) {
    return text.length >= start.length && xstring_view(text.data, start.length) == start;
}

inline bool ends_with(const xstring_view& text, const xstring_view& end) {
    return text.length >= end.length &&
           xstring_view(text.data + (text.length - end.length), end.length) == end;
}

// ---- splitting; out is a vector or a list_v1

// Calls found(at) for every occurrence, left to right without overlaps.
template <class Found>
void each_occurrence(const xstring_view& text, const xstring_view& pattern, Found found) {
    const i64 end = static_cast<i64>(text.length) - 1;
    const auto next = [&](u64 from) {
        return first(text.data, static_cast<i64>(from), end, pattern.data, pattern.length);
    };
    for (i64 at = next(0); at >= 0; at = next(static_cast<u64>(at) + pattern.length)) {
        found(static_cast<u64>(at));
    }
}

// Appends the fields between separators, as xstring or xstring_view. Two traps: a text without the
// separator gives no field at all, and a separator at the end gives no empty field after it. A
// separator is anything that each_occurrence can find.
template <class Separator, class Out>
void split_at(const xstring_view& text, const Separator& separator, Out& out,
              const bool& skip_empty) {
    using field = typename Out::value_type;
    u64 from = 0;
    each_occurrence(text, separator, [&](u64 at) {
        if (at > from) {
            out.push_back(field(xstring_view(text.data + from, at - from)));
        } else if (!skip_empty) {
            out.push_back(field(xstring_view("", 0)));
        }
        from = at + separator.length;
    });
    if (from > 0 && from < text.length) {
        out.push_back(field(xstring_view(text.data + from, text.length - from)));
    }
}

template <class Out>
void split(const xstring_view& text, const xstring_view& separator, Out& out,
           const bool& skip_empty) {
    split_at(text, separator, out, skip_empty);
}

template <class Out>
void split(const xstring_view& text, const char& separator, Out& out, const bool& skip_empty) {
    split(text, xstring_view(&separator, 1), out, skip_empty);
}

// The text with a separator after every n bytes but the last.
xstring split(const xstring_view& text, const u64& n, const xstring_view& separator);

// ---- hexadecimal text

// The value of n digits of either case, at most 8.
inline u32 hex_code(const char* digits, u32 n) {
    u32 code = 0;
    for (u32 i = 0; i < n; ++i) {
        const u32 c = u8(digits[i]);
        code = code << 4 | (c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
    }
    return code;
}

// For every byte the prefix and its two lower-case digits.
xstring hex_from_raw(const char* data, const u32& count, const xstring_view& prefix);

// Writes a byte for every pair of digits. False at the first pair that holds anything else; a digit
// left over at the end is ignored.
bool hex_to_raw(char* out, const xstring_view& hex);

// Replaces the text by its hex dump: group * factor bytes a line, the digits in groups of `group`
// with gap spaces between them; with show_text the bytes follow after text_gap spaces, those that
// can't be printed as dots. group and factor are at least 1.
void hex_mode_str(xstring& text, const u16& group, const u16& factor, const u16& gap,
                  const u16& text_gap, bool show_text);

}  // namespace vor::algorithm::str
