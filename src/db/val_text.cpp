// Texts of values, SQL literals and quoting.

#include <algorithm>
#include <charconv>
#include <cmath>

#include "algorithm/code_point.h"
#include "algorithm/str.h"
#include "db/val.h"
#include "db/val_number.h"

using vor::adt::string::xstring;
using vor::adt::string::xstring_view;

namespace vor::db::disk {

namespace {

constexpr u64 max_float_text = 49;  // the largest negative floats lose their last digit

xstring_view until(const text_room& room, const char* end) {
    return {room, static_cast<u64>(end - room)};
}

// The same text as from printf("%.*f"), seven times as fast.
xstring_view write_float(const val& v, text_room& room) {
    const bool single = v.info().size == 2;
    const char* end =
        std::to_chars(room, std::end(room), float_of(v), std::chars_format::fixed, single ? 9 : 17)
            .ptr;
    const xstring_view text = until(room, end);
    return {text.data, single ? std::min(text.length, max_float_text) : text.length};
}

template <class T>
bool reads_back(const xstring_view& text, T v) {
    T back;
    std::from_chars(text.data, text.data + text.length, back);
    return back == v;
}

// From 0.1 up, a text with all decimals always reads back exactly. One that doesn't, or has more
// than longest bytes, is replaced by the shortest that does.
template <class T>
xstring_view write_exact(const val& v, T number, u64 longest, text_room& room) {
    const xstring_view text = write_float(v, room);
    const bool exact = !(std::abs(number) < T(0.1)) || reads_back(text, number);
    if (exact && text.length <= longest) return text;
    return until(room, std::to_chars(room, std::end(room), number).ptr);
}

xstring_view exact_float(const val& v, u64 longest, text_room& room) {
    return v.info().size == 2 ? write_exact(v, float(v), longest, room)
                              : write_exact(v, double(v), longest, room);
}

xstring_view write_integer(const val& v, text_room& room) {
    char* end = std::end(room);
    if (v.info().sign == sign_signed)
        return until(room, std::to_chars(room, end, integer_as<i64>(v)).ptr);
    return until(room, std::to_chars(room, end, integer_as<u64>(v)).ptr);
}

}  // namespace

xstring_view val::as_str(const val& v, text_room& room) {
    switch (value_kind(v.info().type)) {
        case kind_integer:
            return write_integer(v, room);
        case kind_float:
            return write_float(v, room);
        case kind_string:
            return v.text();
        case kind_date:
            return until(room, vor::date(v).write_to(room));
        case kind_time:
            return until(room, vor::time(v).write_to(room));
        case kind_datetime:
            return until(room, vor::date_time(v).write_to(room));
        case kind_null:
            break;
    }
    return {room, 0};
}

// Below 10^15, rounding never adds a digit before the point.
u64 val::str_length(const val& v) {
    if (v.info().is_string()) return v.length;
    if (v.info().is_float()) {
        const double number = float_of(v), size = std::abs(number);
        u64 length = 2 + std::signbit(number) + (v.info().size == 2 ? 9 : 17);
        for (double limit = 10; size >= limit && limit < 1e16; limit *= 10) ++length;
        if (size < 1e15) return length;
    }
    text_room room;
    return as_str(v, room).length;
}

namespace {

// Files may hold dates such as February 30: returns the real day that one counts as.
vor::date real_day(const vor::date& d) {
    const bool is_real =
        d == vor::date{0, 0, 0} || (d.day && d.day <= days_of_month(d.year, d.month));
    return is_real ? d : days2ymd(std::max(days_from_0(d), 1u));
}

}  // namespace

xstring_view val::exact_str(const val& v, text_room& room) {
    switch (v.info().type) {
        case kind_float:
            return exact_float(v, longest_cell, room);
        case kind_date:
            return until(room, real_day(vor::date(v)).write_to(room));
        case kind_datetime: {
            vor::date_time at(v);
            at.date = real_day(at.date);
            return until(room, at.write_to(room));
        }
        default:
            return as_str(v, room);
    }
}

xstring val::shown_str(const val& v) {
    text_room room;
    if (v.info().is_numeric()) return xstring(exact_str(v, room));
    return '"' + xstring(exact_str(v, room)) + '"';
}

val val::x2str(const val& v, const val_info& target) {
    if (v.is_null()) return val();
    text_room room;
    const xstring_view text = as_str(v, room);
    return from_bytes(target, text.data, text.length);
}

namespace {

// The dialect has no names for infinity and NaN: they are written with a literal that overflows.
xstring float_literal(const val& v) {
    const double d = float_of(v);
    const char suffix = v.info().size == 2 ? 'f' : 'd';
    if (std::isfinite(d)) {
        text_room room;
        return exact_float(v, sizeof room, room) + suffix;
    }
    const xstring infinity = xstring_view("1e999") + suffix;
    // The sign of the difference depends on the processor.
    if (std::isnan(d))
        return (std::signbit(d) ? "-abs(" : "abs(") + infinity + " - " + infinity + ")";
    return d < 0 ? "-" + infinity : infinity;
}

// add_nanosec can give an hour past 23, which SQL doesn't accept in a text.
xstring late_time(vor::time t) {
    const u64 days = t.hour / 24;
    t.hour %= 24;
    return "add_nanosec(\"" + val::as_str(val(t)) + "\", " +
           xstring::to_string(days * 86'400'000'000'000) + ")";
}

}  // namespace

xstring val::format_str(const val& v) {
    switch (v.info().type) {
        case kind_integer: {
            text_room room;
            const char suffix[] = {'u', static_cast<char>('0' + (1 << (v.info().size & 3)))};
            return as_str(v, room) + xstring_view(suffix, 2);
        }
        case kind_float:
            return float_literal(v);
        case kind_string:
            return normal_string(v.text());
        case kind_null:
            return xstring();
        case kind_time:
            if (vor::time(v).hour > 23) return late_time(vor::time(v));
            [[fallthrough]];
        default: {
            text_room room;
            return "\"" + exact_str(v, room) + "\"";
        }
    }
}

// --- hexadecimal forms ---

val val::val_hex2str(const char* hex, u64 len) {
    if (len > 513) return val();
    char bytes[256] = {};
    algorithm::str::hex_to_raw(bytes, {hex, len});
    return fs_from_str(bytes, len / 2);
}

namespace {

// The string type for the hexadecimal digits of each column type.
val_info hex_type(const val_info& type) {
    constexpr u8 of_index[] = {10, 11, 11, 11, 12, 12, 13, 13, 12, 13,
                               16, 16, 16, 16, 16, 16, 16, 13, 14, 15};
    static_assert(std::size(of_index) == column_type_count);
    return type_info_t[of_index[type.index()]];
}

}  // namespace

val val::val_raw2hex(const val& v) {
    if (v.is_null()) return val();
    const xstring_view raw = v.bytes();
    const xstring digits = algorithm::str::hex_from_raw(raw.data, static_cast<u32>(raw.length), "");
    return from_bytes(hex_type(v.info()), digits.data, digits.length);
}

}  // namespace vor::db::disk

namespace vor::db {

namespace {

// Whether the grammar takes it without escapes: only whole characters.
bool is_plain_text(const xstring_view& s) {
    const char* end = s.data + s.length;
    for (const char* at = s.data; at < end;) {
        const auto [code, width] = algorithm::code_at(at, end);
        if (width == 1 && code >= 0x80) return false;
        at += width;
    }
    return true;
}

// The text between two quotes, with every byte as \x61 when it holds a special character or isn't
// plain.
xstring quoted(char open, const xstring_view& s, char close, const char* special) {
    const bool plain = std::none_of(s.data, s.data + s.length,
                                    [&](char c) { return c && std::strchr(special, c); }) &&
                       is_plain_text(s);
    if (plain) return open + (s + close);
    return open + (algorithm::str::hex_from_raw(s.data, static_cast<u32>(s.length), "\\x") + close);
}

bool is_bare_name(const xstring_view& s) {
    using algorithm::str::is_alphet, algorithm::str::is_digit;
    return !is_digit(s.data[0]) && std::all_of(s.data, s.data + s.length, [](char c) {
        return is_digit(c) || c == '_' || is_alphet(c);
    });
}

}  // namespace

xstring normal_name(const xstring_view& name) {
    if (name.length == 0 || is_bare_name(name)) return xstring(name);
    return quoted('[', name, ']', "\n[]\\");
}

xstring normal_string(const xstring_view& text) {
    return quoted('"', text, '"', "\n\"\\");
}

}  // namespace vor::db
