// Reads the cells of CSV files, which must hold exactly a value of the column's type. An empty cell
// is the type's zero.

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "algorithm/str.h"
#include "db/val.h"

namespace vor::db::disk {

using algorithm::str::is_digit;
using algorithm::str::is_space;

namespace {

xstring_view without_space(xstring_view text) {
    while (text.length && is_space(text.data[text.length - 1])) --text.length;
    while (text.length && is_space(text.data[0])) ++text.data, --text.length;
    return text;
}

// Multiplies by ten and adds a digit. False on overflow.
bool append_digit(u64& n, u64 digit) {
    return !__builtin_mul_overflow(n, u64{10}, &n) && !__builtin_add_overflow(n, digit, &n);
}

// digits * 10^exponent. As read, digits is 0 or doesn't end in 0.
struct decimal {
    u64 digits = 0;
    i64 exponent = 0;
    bool is_large = false;  // digits has overflowed and is meaningless

    void append(u64 digit) { is_large = is_large || !append_digit(digits, digit); }
};

// Reads 12.50 and returns its end; null without a digit.
const char* read_digits(const char* s, const char* end, decimal& out) {
    bool any = false, fraction = false;
    i64 zeros = 0;  // at the end so far, appended only if another digit follows
    for (; s < end && (is_digit(*s) || (*s == '.' && !fraction)); ++s) {
        if (*s == '.') {
            fraction = true;
            continue;
        }
        any = true;
        out.exponent -= fraction;
        ++zeros;
        if (*s == '0') continue;
        for (; zeros > 1 && !out.is_large; --zeros) out.append(0);
        out.append(u64(*s - '0'));
        zeros = 0;
    }
    out.exponent += zeros;
    return any ? s : nullptr;
}

// Adds e-3 to out and returns its end; null when the text ends before a digit.
const char* read_exponent(const char* s, const char* end, i64& out) {
    constexpr i64 more_than_any = 1'000'000;
    const bool negative = ++s < end && *s == '-';
    if (s < end && (*s == '-' || *s == '+')) ++s;
    if (s == end) return nullptr;
    i64 exponent = 0;
    for (; s < end && is_digit(*s); ++s)
        exponent = std::min(exponent * 10 + (*s - '0'), more_than_any);
    out += negative ? -exponent : exponent;
    return s;
}

// Reads whole numbers written like 3.0, 1e3 and 2.5e1.
fit read_decimal(const char* s, const char* end, u64& n) {
    decimal number;
    s = read_digits(s, end, number);
    if (s && s < end && (*s == 'e' || *s == 'E')) s = read_exponent(s, end, number.exponent);
    const bool is_zero = number.digits == 0 && !number.is_large;
    if (s != end || (number.exponent < 0 && !is_zero)) return fit::null;
    for (; number.exponent > 0 && !is_zero && !number.is_large; --number.exponent) number.append(0);
    n = number.digits;
    return number.is_large ? fit::out_of_range : fit::taken;
}

// Reads a number without its sign. Plain digits, as in nearly all cells, take a fast path.
fit read_magnitude(const char* s, const char* end, u64& n) {
    n = 0;
    for (const char* at = s; at < end; ++at)
        if (!is_digit(*at) || !append_digit(n, u64(*at - '0'))) return read_decimal(s, end, n);
    return s < end ? fit::taken : fit::null;
}

template <class T>
fit read_integer_cell(const xstring_view& text, T& out) {
    const char* s = text.data;
    const char* const end = s + text.length;
    const bool negative = *s == '-';
    if (negative || *s == '+') ++s;
    u64 n;
    const fit how = read_magnitude(s, end, n);
    if (how != fit::taken) return how;

    using limits = std::numeric_limits<T>;
    const u64 limit = negative ? -static_cast<u64>(limits::min()) : u64{limits::max()};
    if (n > limit) return fit::out_of_range;
    out = static_cast<T>(negative ? -n : n);
    return fit::taken;
}

// Numbers too small for T become 0. Those too large are refused: only "inf" gives infinity.
template <class T>
fit read_float_cell(const xstring_view& text, T& out) {
    const char* const end = text.data + text.length;
    const bool plus = *text.data == '+' && text.length > 1 && text.data[1] != '-';
    const auto [stop, error] = std::from_chars(text.data + plus, end, out);
    if (stop != end || error == std::errc::invalid_argument) return fit::null;
    if (error == std::errc()) return fit::taken;
    out = static_cast<T>(double(val::val_x2dbl(val::fs_from_str(text), true)));
    return std::isinf(out) ? fit::out_of_range : fit::taken;
}

fit found(bool ok) {
    return ok ? fit::taken : fit::null;
}

template <u16 N>
fit read_column(const xstring_view& text, fs_str<N>& out) {
    out = fs_str<N>(text.data, text.length);
    return text.length < N ? fit::taken : fit::out_of_range;
}
fit read_column(const xstring_view& text, date& out) {
    const char* const end = text.data + text.length;
    out = {0, 0, 0};
    return found(text.length == 0 || read_date(text.data, end, out) == end);
}
fit read_column(const xstring_view& text, time& out) {
    const char* const end = text.data + text.length;
    out = {0, 0, 0, 0};
    return found(text.length == 0 || read_time(text.data, end, out) == end);
}
fit read_column(const xstring_view& text, date_time& out) {
    const char* const end = text.data + text.length;
    out = {};
    if (text.length == 0) return fit::taken;
    const char* const between = read_date(text.data, end, out.date);
    return found(between && between < end && (*between == ' ' || *between == 'T') &&
                 read_date_time(text.data, end, out) == end);
}
template <class T>
fit read_column(const xstring_view& text, T& out) {
    out = 0;
    const xstring_view number = without_space(text);
    if (number.length == 0) return fit::taken;
    if constexpr (std::is_integral_v<T>) return read_integer_cell(number, out);
    return read_float_cell(number, out);
}

}  // namespace

template <column_value T>
fit text_to_column(const xstring_view& text, T& out) {
    return read_column(text, out);
}
#define VOR_INSTANTIATE(T, ...) template fit text_to_column<T>(const xstring_view&, T&);
VOR_COLUMN_TYPES(VOR_INSTANTIATE)
#undef VOR_INSTANTIATE

}  // namespace vor::db::disk
