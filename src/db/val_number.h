// The numbers in vals, as types that hold any of them exactly.

#pragma once

#include <limits>

#include "db/val.h"

namespace vor::db::disk {

using wide = __int128;           // holds every signed and unsigned integer
using wide_float = long double;  // holds every integer and every double
static_assert(std::numeric_limits<wide_float>::digits >= 64);

// The bits of a value, zero-extended; 0 for a text and NULL.
inline u64 bits_of(const val& v) {
    return v.info().is_string() ? 0 : u64(v);
}

inline wide integer_of(const val& v) {
    const u64 bits = u64(v);
    if (v.info().sign != sign_signed) return bits;
    const u32 unused = 64 - (8u << (v.info().size & 3));
    return static_cast<i64>(bits << unused) >> unused;
}

template <class T>
T integer_as(const val& v) {
    if (v.info().sign != sign_signed) return static_cast<T>(u64(v));
    return static_cast<T>(static_cast<i64>(integer_of(v)));
}

inline double float_of(const val& v) {
    return v.info().size == 2 ? float(v) : double(v);
}

// The result of a comparison.
inline val truth(bool b) {
    return val(u8{b});
}

// An i64 when is_signed, otherwise a u64; the other one when only that holds n. NULL when neither
// does.
val exact_integer(wide n, bool is_signed);

}  // namespace vor::db::disk
