// Conversions between the types of values, and into columns.

#include <algorithm>
#include <charconv>
#include <cmath>

#include "algorithm/str.h"
#include "db/val.h"
#include "db/val_number.h"

namespace vor::db::disk {

namespace {

// Truncates towards zero. Out of range gives the nearest limit, NaN gives 0.
template <class T>
T truncate(double d) {
    using limits = std::numeric_limits<T>;
    if (std::isnan(d)) return 0;
    if (d <= static_cast<double>(limits::min())) return limits::min();
    if (d >= -static_cast<double>(limits::min())) return limits::max();
    return static_cast<T>(d);
}

// Converts to an integer, of 32 bits for i32 and narrower types and of 64 for the others, and takes
// its low bits.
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

// Reads like strtof and strtod. These need a terminating NUL and are slow, so plain numbers take a
// faster path with the same result.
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
    if constexpr (std::is_same_v<T, float>) return algorithm::str::to_float(s);
    return algorithm::str::to_double(s);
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

// Text after the value is ignored.
template <class T>
val read_temporal(const val& v, const char* (*read)(const char*, const char*, T&)) {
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
        case kind_string: {
            const val t = read_temporal<vor::time>(v, read_time);
            return vor::time(t).hour < 24 ? t : val();
        }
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
    switch (value_kind(target.type)) {
        case kind_string:
            return val::x2str(v, target);
        case kind_date:
            return val::val_x2date(v);
        case kind_time:
            return val::val_x2time(v);
        case kind_datetime:
            return val::val_x2datetime(v);
        case kind_integer:
        case kind_float:
        case kind_null:
            break;
    }
    return val();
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

// Whether the conversion from v lost nothing but a fraction.
bool is_whole(const val& v, const val& integer) {
    if (v.info().is_integer()) return integer_of(v) == integer_of(integer);
    return std::trunc(float_of(v)) == static_cast<wide_float>(integer_of(integer));
}

}  // namespace

fit val_to_column(const val& v, const val_info& column, val& out) {
    out = val::val_x2val(v, column);
    if (out.is_null()) return fit::null;
    const bool was_infinite = v.info().is_float() && std::isinf(float_of(v));
    if (column.is_float() && v.info().is_numeric() && std::isinf(float_of(out)) && !was_infinite)
        return fit::out_of_range;
    return column.is_integer() && !is_whole(v, out) ? fit::out_of_range : fit::taken;
}

}  // namespace vor::db::disk
