// Operators and numeric functions of SQL on single values.

#include <cmath>

#include "db/fn_list.h"
#include "db/val.h"
#include "db/val_number.h"

namespace vor::db::disk {

namespace {

// Arithmetic in one type; false for a division by zero. Integers come as wide numbers. Only the
// product of two of the largest unsigned ones overflows these: false, too.
template <class T>
bool compute(char op, T a, T b, T& out) {
    switch (op) {
        case '+':
            out = a + b;
            return true;
        case '-':
            out = a - b;
            return true;
        case '*':
            if constexpr (std::is_same_v<T, wide>) return !__builtin_mul_overflow(a, b, &out);
            out = a * b;
            return true;
        case '/':
            if (b == 0) return false;
            out = a / b;
            return true;
        default:
            if (b == 0) return false;
            if constexpr (std::is_same_v<T, wide>)
                out = a % b;
            else
                out = std::fmod(a, b);
            return true;
    }
}

template <class T>
val compute_as(char op, T a, T b) {
    T out;
    return compute(op, a, b, out) ? val(out) : val();
}

// In the type for these operands, or in i64 or u64 when that can't hold it.
val integer_result(wide n, const val_info& a, const val_info& b) {
    const u8 size = std::max(a.size, b.size);
    if (size < 2 && n == static_cast<i32>(n)) return val(static_cast<i32>(n));
    const bool is_signed = size < 2 || a.sign == sign_signed || b.sign == sign_signed;
    if (size == 2 && !is_signed && n == static_cast<u32>(n)) return val(static_cast<u32>(n));
    return exact_integer(n, is_signed);
}

template <class T>
T number_as(const val& v) {
    return v.info().is_float() ? static_cast<T>(float_of(v)) : integer_as<T>(v);
}

// Both texts concatenated and cut to the type's capacity. No text has more than 255 bytes.
val joined(const val& a, const val& b, const val_info& type) {
    char both[2 * 255];
    const xstring_view x = a.text(), y = b.text();
    std::memcpy(both, x.data, x.length);
    std::memcpy(both + x.length, y.data, y.length);
    return val::from_bytes(type, both, x.length + y.length);
}

bool is_double(const val& v) {
    return v.info().is_float() && v.info().size != 2;
}

val arithmetic(char op, const val& a, const val& b) {
    if (!a.info().is_numeric() || !b.info().is_numeric()) return val();
    if (a.info().is_integer() && b.info().is_integer()) {
        wide n;
        if (!compute(op, integer_of(a), integer_of(b), n)) return val();
        return integer_result(n, a.info(), b.info());
    }
    if (is_double(a) || is_double(b))
        return compute_as(op, number_as<double>(a), number_as<double>(b));
    return compute_as(op, number_as<float>(a), number_as<float>(b));
}

}  // namespace

val val::val_plus(const val& a, const val& b) {
    if (!a.info().is_string() || !b.info().is_string()) return arithmetic('+', a, b);
    if (a.text().length + b.text().length > 256) return val();
    return joined(a, b, column_type<fs_str<256>>::info);
}

val val::val_minus(const val& a, const val& b) {
    if (!a.info().is_temporal() || !a.is_same_type(b)) return arithmetic('-', a, b);
    if (a.info().type == kind_datetime) {
        const wide days =
            wide{days_from_0(vor::date_time(a).date)} - days_from_0(vor::date_time(b).date);
        const i64 nanos = nanos_of(vor::date_time(a).time) - nanos_of(vor::date_time(b).time);
        const wide apart = days * nanos_of_day + nanos;
        return apart == static_cast<i64>(apart) ? val(static_cast<i64>(apart)) : val();
    }
    if (a.info().type == kind_time) return val(nanos_of(vor::time(a)) - nanos_of(vor::time(b)));
    return val(static_cast<i32>(days_from_0(vor::date(a)) - days_from_0(vor::date(b))));
}

val val::val_mul(const val& a, const val& b) {
    return arithmetic('*', a, b);
}
val val::val_div(const val& a, const val& b) {
    return arithmetic('/', a, b);
}
val val::val_mod(const val& a, const val& b) {
    return arithmetic('%', a, b);
}

val val::val_negate(const val& a) {
    if (a.info().is_float()) return a.info().size == 2 ? val(-float(a)) : val(-double(a));
    if (!a.info().is_integer()) return val();
    const wide n = -integer_of(a);
    const bool small = a.info().size < 2 || (a.info().size == 2 && a.info().sign == sign_signed);
    return small && n == static_cast<i32>(n) ? val(static_cast<i32>(n)) : exact_integer(n, true);
}

val exact_integer(wide n, bool is_signed) {
    if (is_signed && n == static_cast<i64>(n)) return val(static_cast<i64>(n));
    if (n == static_cast<u64>(n)) return val(static_cast<u64>(n));
    return n == static_cast<i64>(n) ? val(static_cast<i64>(n)) : val();
}

// --- member arithmetic: the type of the left value decides ---

namespace {

val within_type(char op, const val& a, const val& other) {
    const val b = val::val_x2val(other, a.info());
    const val_info& type = a.info();
    if (b.is_null() || !type.is_numeric()) return val();
    if (type.is_float()) return arithmetic(op, a, b);
    wide n;
    if (!compute(op, integer_of(a), integer_of(b), n)) return val();
    if (type.size == 3)
        return type.is_unsigned() ? val(static_cast<u64>(n)) : val(static_cast<i64>(n));
    return type.size == 2 && type.is_unsigned() ? val(static_cast<u32>(n))
                                                : val(static_cast<i32>(n));
}

}  // namespace

val val::operator+(const val& b) const {
    if (!type.is_string()) return within_type('+', *this, b);
    return joined(*this, b, type);
}
val val::operator-(const val& b) const {
    return type.is_temporal() ? val_minus(*this, b) : within_type('-', *this, b);
}
val val::operator*(const val& b) const {
    return within_type('*', *this, b);
}
val val::operator/(const val& b) const {
    return within_type('/', *this, b);
}

val val::div(u64 n) const {
    if (n == 0) return val();
    if (type.is_float())
        return type.size == 2 ? val(float(*this) / static_cast<float>(n))
                              : val(double(*this) / static_cast<double>(n));
    if (!type.is_integer()) return val();
    const wide mean = integer_of(*this) / static_cast<wide>(n);
    return type.is_unsigned() ? val(static_cast<u64>(mean)) : val(static_cast<i64>(mean));
}

// --- comparisons and logic ---

val val::val_rlt_eq(const val& a, const val& b) {
    return truth(a == b);
}
val val::val_rlt_gt(const val& a, const val& b) {
    return truth(a > b);
}
val val::val_rlt_ge(const val& a, const val& b) {
    return truth(a > b || a == b);
}
val val::val_rlt_lt(const val& a, const val& b) {
    return truth(a < b);
}
val val::val_rlt_le(const val& a, const val& b) {
    return truth(a < b || a == b);
}

bool val::int2bool(const val& a) {
    return bits_of(a) != 0;
}
val val::val_lgc_and(const val& a, const val& b) {
    return truth(int2bool(a) && int2bool(b));
}
val val::val_lgc_or(const val& a, const val& b) {
    return truth(int2bool(a) || int2bool(b));
}
val val::val_lgc_not(const val& a) {
    return a.info().is_integer() ? truth(!int2bool(a)) : val();
}

// --- bits ---

namespace {

val bits_as(u8 size, u64 bits) {
    if (size < 2) return val(static_cast<i32>(bits));
    return size == 2 ? val(static_cast<u32>(bits)) : val(bits);
}

u8 wider(const val& a, const val& b) {
    return std::max(a.info().size, b.info().size);
}

// The low byte of the count, modulo the width of the result.
u32 shift_of(const val& a, const val& b) {
    return u8(bits_of(b)) & (a.info().size <= 2 ? 31 : 63);
}

}  // namespace

val val::val_bit_and(const val& a, const val& b) {
    if (a.is_null() || b.is_null()) return val();
    return bits_as(wider(a, b), bits_of(a) & bits_of(b));
}
val val::val_bit_or(const val& a, const val& b) {
    if (a.is_null() || b.is_null()) return val();
    return bits_as(wider(a, b), bits_of(a) | bits_of(b));
}
val val::val_bit_xor(const val& a, const val& b) {
    if (a.is_null() || b.is_null()) return val();
    return bits_as(wider(a, b), bits_of(a) ^ bits_of(b));
}
val val::val_bit_not(const val& a) {
    return a.info().is_integer() ? bits_as(a.info().size, ~bits_of(a)) : val();
}
val val::val_shift_l(const val& a, const val& b) {
    if (a.is_null() || b.is_null()) return val();
    return bits_as(a.info().size, bits_of(a) << shift_of(a, b));
}
val val::val_shift_r(const val& a, const val& b) {
    if (a.is_null() || b.is_null()) return val();
    return bits_as(a.info().size, bits_of(a) >> shift_of(a, b));
}

// --- numeric functions ---

namespace {

// What isn't a number reads as its bits; NULL and a text are 0.
double as_double(const val& v) {
    return v.info().is_numeric() ? number_as<double>(v) : static_cast<double>(bits_of(v));
}

}  // namespace

val val::val_abs(const val& a) {
    if (a.info().is_float()) return val(std::abs(float_of(a)));
    if (a.info().sign != sign_signed || integer_of(a) >= 0) return a;
    const val exact = exact_integer(-integer_of(a), true);
    val same_type;
    return val_to_column(exact, a.info(), same_type) == fit::taken ? same_type : exact;
}

#define VOR_MATH(name)                       \
    val val::val_##name(const val& a) {      \
        return val(std::name(as_double(a))); \
    }
VOR_MATH_FN_LIST(VOR_MATH)
#undef VOR_MATH

// Texts are parsed; what gives no number counts as 0.
val val::val_pow(const val& base, const val& exponent) {
    return val(std::pow(double(val_x2dbl(base, true)), double(val_x2dbl(exponent, true))));
}

}  // namespace vor::db::disk
