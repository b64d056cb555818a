// Conversions between the types of values, and the road of values into columns.

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "algorithm/str.h"
#include "db/val.h"
#include "db/val_number.h"

namespace vor::db::disk {

using algorithm::str::is_digit;

namespace {

// Towards zero. What doesn't fit becomes the nearest limit, a NaN 0.
template <class T>
T truncate(double d) {
    using limits = std::numeric_limits<T>;
    if (std::isnan(d)) return 0;
    if (d <= static_cast<double>(limits::min())) return limits::min();
    if (d >= -static_cast<double>(limits::min())) return limits::max();
    return static_cast<T>(d);
}

// The integer that a float gives before its low bits are taken for T: of 32 bits for the narrow
// types, else of 64.
template <class T>
T low_bits(double d) {
    if constexpr (sizeof(T) < 4 || std::is_same_v<T, i32>) return static_cast<T>(truncate<i32>(d));
    if constexpr (std::is_same_v<T, u64>)
        if (d >= 0x1p63) return (u64{1} << 63) | static_cast<u64>(truncate<i64>(d - 0x1p63));
    return static_cast<T>(truncate<i64>(d));
}

template <class T>
T read_integer(const xstring_view& text) {
    if constexpr (std::is_signed_v<T>) return static_cast<T>(xstring_view::stol(text, nullptr, 10));
    return static_cast<T>(xstring_view::stoul(text, nullptr, 10));
}

// As strtof and strtod read it. They need a NUL behind the text and are slow, so plain numbers take
// the short way, which gives the same.
template <class T>
T read_float(const xstring_view& text) {
    T plain;
    const char* text_end = text.data + text.length;
    const auto [end, error] = std::from_chars(text.data, text_end, plain);
    if (error == std::errc() && end == text_end) return plain;

    char copy[256];
    xstring longer;
    const char* s = copy;
    if (text.length < sizeof copy) {
        std::copy_n(text.data, text.length, copy);
        copy[text.length] = 0;
    } else {
        longer.assign(text);
        s = longer.data;
    }
    if constexpr (std::is_same_v<T, float>) return std::strtof(s, nullptr);
    return std::strtod(s, nullptr);
}

template <class T>
val to_number(const val& v, bool force) {
    constexpr bool integer = std::is_integral_v<T>;
    switch (v.info().type) {
        case kind_integer:
            return val(integer_as<T>(v));
        case kind_float:
            if constexpr (integer) return val(low_bits<T>(float_of(v)));
            return val(static_cast<T>(float_of(v)));
        case kind_string:
            if (!force) return val();
            if constexpr (integer) return val(read_integer<T>(v.text()));
            return val(read_float<T>(v.text()));
        default:
            return val();
    }
}

bool read_digits(const char*& s, u32 count, u32& out) {
    out = 0;
    for (; count; --count, ++s) {
        if (*s < '0' || *s > '9') return false;
        out = out * 10 + static_cast<u32>(*s - '0');
    }
    return true;
}

// These answer where the value ends, or null when none begins at s.

// 2024-03-01. 0000-00-00 is the zero date, which new columns hold. Years beyond the calendar, which
// moved dates could once reach, have five digits.
const char* read_date(const char* s, const char* end, date& out) {
    if (end - s < 10) return nullptr;
    u32 year, month, day, digit;
    if (!read_digits(s, 4, year)) return nullptr;
    if (*s != '-') {
        if (end - s < 7 || year < 1000 || !read_digits(s, 1, digit)) return nullptr;
        year = year * 10 + digit;
        if (year > std::numeric_limits<u16>::max()) return nullptr;
    }
    if (*s++ != '-' || !read_digits(s, 2, month)) return nullptr;
    if (*s++ != '-' || !read_digits(s, 2, day)) return nullptr;
    const bool zero = (year | month | day) == 0;
    if (!zero && (day < 1 || day > days_of_month(year, month))) return nullptr;
    out = {static_cast<u16>(year), static_cast<u8>(month), static_cast<u8>(day)};
    return s;
}

// 12:00:00 or 12:00:00.25, up to the ninth digit of the fraction and the zeros behind it.
const char* read_time(const char* s, const char* end, u32 last_hour, time& out) {
    if (end - s < 8) return nullptr;
    u32 hour = 0, minute, second;
    const u32 digits = s[2] == ':' ? 2 : 3;
    if (end - s < 6 + digits || !read_digits(s, digits, hour)) return nullptr;
    if (*s++ != ':' || !read_digits(s, 2, minute)) return nullptr;
    if (*s++ != ':' || !read_digits(s, 2, second)) return nullptr;
    if (hour > last_hour || minute > 59 || second > 59) return nullptr;

    u32 nanos = 0;
    const auto at_digit = [&] { return s < end && *s >= '0' && *s <= '9'; };
    if (end - s > 1 && *s == '.' && s[1] >= '0' && s[1] <= '9') {
        ++s;
        for (u32 unit = nanos_of_second / 10; unit && at_digit(); ++s, unit /= 10)
            nanos += static_cast<u32>(*s - '0') * unit;
        while (s < end && *s == '0') ++s;
    }
    out = {static_cast<u8>(hour), static_cast<u8>(minute), static_cast<u8>(second), nanos};
    return s;
}

constexpr u32 last_hour_of_day = 23;

const char* read_date_time(const char* s, const char* end, date_time& out) {
    s = read_date(s, end, out.date);
    return s && s < end ? read_time(s + 1, end, last_hour_of_day, out.time) : nullptr;
}

// Anything may stand behind the value.
template <class T, class Read>
val read_temporal(const val& v, Read read) {
    const xstring_view text = v.text();
    T t;
    return read(text.data, text.data + text.length, t) ? val(t) : val();
}

}  // namespace

val val::val_x2i08(const val& v, bool force) {
    return to_number<i8>(v, force);
}
val val::val_x2u08(const val& v, bool force) {
    return to_number<u8>(v, force);
}
val val::val_x2i16(const val& v, bool force) {
    return to_number<i16>(v, force);
}
val val::val_x2u16(const val& v, bool force) {
    return to_number<u16>(v, force);
}
val val::val_x2i32(const val& v, bool force) {
    return to_number<i32>(v, force);
}
val val::val_x2u32(const val& v, bool force) {
    return to_number<u32>(v, force);
}
val val::val_x2i64(const val& v, bool force) {
    return to_number<i64>(v, force);
}
val val::val_x2u64(const val& v, bool force) {
    return to_number<u64>(v, force);
}
val val::val_x2flt(const val& v, bool force) {
    return to_number<float>(v, force);
}
val val::val_x2dbl(const val& v, bool force) {
    return to_number<double>(v, force);
}

val val::val_x2date(const val& v) {
    switch (v.info().type) {
        case kind_string:
            return read_temporal<vor::date>(v, read_date);
        case kind_date:
            return v;
        case kind_datetime:
            return val(vor::date(vor::date_time(v).date));
        default:
            return val();
    }
}

val val::val_x2time(const val& v) {
    switch (v.info().type) {
        case kind_string:
            return read_temporal<vor::time>(v, [](const char* s, const char* end, vor::time& t) {
                return read_time(s, end, last_hour_of_day, t);
            });
        case kind_time:
            return v;
        case kind_datetime:
            return val(vor::time(vor::date_time(v).time));
        default:
            return val();
    }
}

val val::val_x2datetime(const val& v) {
    switch (v.info().type) {
        case kind_string:
            return read_temporal<vor::date_time>(v, read_date_time);
        case kind_date:
            return val(vor::date_time{vor::date(v), {0, 0, 0, 0}});
        case kind_datetime:
            return v;
        default:
            return val();
    }
}

namespace {

val to_type(const val& v, const val_info& target, bool force) {
    using numeric = val (*)(const val&, bool);
    static constexpr numeric numbers[] = {
        val::val_x2i08, val::val_x2u08, val::val_x2i16, val::val_x2u16, val::val_x2i32,
        val::val_x2u32, val::val_x2i64, val::val_x2u64, val::val_x2flt, val::val_x2dbl,
    };
    const u8 index = target.index();
    if (index < std::size(numbers)) return numbers[index](v, force);
    switch (target.type) {
        case kind_string:
            return val::x2str(v, target);
        case kind_date:
            return val::val_x2date(v);
        case kind_time:
            return val::val_x2time(v);
        case kind_datetime:
            return val::val_x2datetime(v);
        default:
            return val();
    }
}

}  // namespace

val val::val_x2val(const val& v, const val_info& target) {
    return to_type(v, target, false);
}
val val::val_x2val_force(const val& v, const val_info& target) {
    return to_type(v, target, true);
}

namespace {

val number_to(const val& n, const val_info& target) {
    if (target.is_integer()) return val::val_x2val(n, target);
    if (!target.is_float()) return val();
    return val::val_x2dbl(target.size == 2 ? val::val_x2flt(n, false) : n, false);
}

}  // namespace

val val::int2val(i64 n, const val_info& target) {
    return number_to(val(n), target);
}
val val::uint2val(u64 n, const val_info& target) {
    return number_to(val(n), target);
}
val val::flt2val(double d, const val_info& target) {
    return number_to(val(d), target);
}

val val::fs_from_str(const char* text, u64 len) {
    return len > 256 ? val() : from_bytes(column_type<fs_str<256>>::info, text, len);
}

namespace {

// Nothing but a fraction was lost on the way from v to the integer.
bool is_whole(const val& v, const val& integer) {
    if (v.info().is_integer()) return integer_of(v) == integer_of(integer);
    return std::trunc(float_of(v)) == static_cast<wide_float>(integer_of(integer));
}

// --- CSV cells: exactly a value of the type; an empty one is the type's default ---

bool is_blank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

xstring_view without_blanks(xstring_view text) {
    while (text.length && is_blank(text.data[text.length - 1])) --text.length;
    while (text.length && is_blank(text.data[0])) ++text.data, --text.length;
    return text;
}

// Multiplies by ten and adds a digit. False when that is too much.
bool append_digit(u64& n, u64 digit) {
    return !__builtin_mul_overflow(n, u64{10}, &n) && !__builtin_add_overflow(n, digit, &n);
}

// The whole number in texts like 3.0, 1e3 and 2.5e1.
fit read_decimal(const char* s, const char* end, u64& n) {
    n = 0;
    bool large = false, any = false;
    i64 zeros = 0, places = 0;  // zeros behind the last other digit; digits behind the point
    for (bool fraction = false; s < end && (is_digit(*s) || (*s == '.' && !fraction)); ++s) {
        if (*s == '.') {
            fraction = true;
            continue;
        }
        any = true;
        places += fraction;
        if (*s == '0') {
            zeros += n != 0 || large;
            continue;
        }
        for (; zeros && !large; --zeros) large = !append_digit(n, 0);
        large = large || !append_digit(n, u64(*s - '0'));
        zeros = 0;
    }
    if (!any) return fit::null;

    i64 exponent = 0;
    if (s < end && (*s == 'e' || *s == 'E')) {
        const bool negative = ++s < end && *s == '-';
        if (s < end && (*s == '-' || *s == '+')) ++s;
        if (s == end) return fit::null;
        for (; s < end && is_digit(*s); ++s)
            exponent = std::min<i64>(exponent * 10 + (*s - '0'), 1'000'000);
        if (negative) exponent = -exponent;
    }
    if (s < end) return fit::null;
    if (n == 0 && !large) return fit::taken;

    exponent += zeros - places;
    if (exponent < 0) return fit::null;
    for (; exponent && !large; --exponent) large = !append_digit(n, 0);
    return large ? fit::out_of_range : fit::taken;
}

// A number without its sign. Digits alone, as nearly all cells are, take the short way.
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

// Numbers nearer to 0 than T can tell are 0; infinity is only what says so.
template <class T>
fit read_float_cell(const xstring_view& text, T& out) {
    const char* const end = text.data + text.length;
    const bool plus = *text.data == '+' && text.length > 1 && text.data[1] != '-';
    const auto [stop, error] = std::from_chars(text.data + plus, end, out);
    if (stop != end || error == std::errc::invalid_argument) return fit::null;
    if (error == std::errc()) return fit::taken;
    out = read_float<T>(text);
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
// As times are written that were moved past midnight.
fit read_column(const xstring_view& text, time& out) {
    const char* const end = text.data + text.length;
    out = {0, 0, 0, 0};
    return found(text.length == 0 ||
                 read_time(text.data, end, std::numeric_limits<u8>::max(), out) == end);
}
fit read_column(const xstring_view& text, date_time& out) {
    const char* const end = text.data + text.length;
    out = {};
    if (text.length == 0) return fit::taken;
    const char* const between = read_date(text.data, end, out.date);
    return found(between && between < end && (*between == ' ' || *between == 'T') &&
                 read_time(between + 1, end, last_hour_of_day, out.time) == end);
}
template <class T>
fit read_column(const xstring_view& text, T& out) {
    out = 0;
    const xstring_view number = without_blanks(text);
    if (number.length == 0) return fit::taken;
    if constexpr (std::is_integral_v<T>) return read_integer_cell(number, out);
    return read_float_cell(number, out);
}

}  // namespace

fit val_to_column(const val& v, const val_info& column, val& out) {
    out = val::val_x2val(v, column);
    if (out.is_null()) return fit::null;
    return column.is_integer() && !is_whole(v, out) ? fit::out_of_range : fit::taken;
}

template <column_value T>
fit text_to_column(const xstring_view& text, T& out) {
    return read_column(text, out);
}
#define VOR_INSTANTIATE(T, ...) template fit text_to_column<T>(const xstring_view&, T&);
VOR_COLUMN_TYPES(VOR_INSTANTIATE)
#undef VOR_INSTANTIATE

}  // namespace vor::db::disk
