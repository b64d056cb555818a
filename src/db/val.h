// val: one typed value. Tables return and take cells as values, expressions compute with them,
// result sets hold them.
//
// A value has one of the twenty column types or is NULL. Moving one never allocates; copying one
// allocates only for texts above 19 bytes.
//
//   val.cpp           ownership, order, member arithmetic
//   val_convert.cpp   from one type to another, and into a column
//   val_cell.cpp      cells of CSV files
//   val_ops.cpp       operators and numeric functions of SQL
//   val_text.cpp      texts, SQL literals, quoting
//
// The static functions never fail and never print: without a result they return NULL.

#pragma once

#include <cstring>
#include <utility>

#include "adt/fair_part.h"
#include "adt/order.h"
#include "adt/types.h"
#include "adt/xstring.h"
#include "db/types.h"

namespace vor::db::disk {

using adt::string::xstring;
using adt::string::xstring_view;

// Room for the text of any value that isn't a text itself.
using text_room = char[336];

constexpr u64 longest_cell = 256;  // in bytes; CSV readers refuse longer ones

class val {
public:
    val() = default;  // NULL
    template <column_value T>
    explicit val(const T& v);

    // The inverse of bytes(). A text is cut to the type's capacity.
    static val from_bytes(const val_info& type, const char* data, u64 n);

    val(const val& b) {
        copy_bytes(b);
        if (on_heap()) std::memcpy(make_text(length), b.heap(), length);
    }
    val(val&& b) noexcept { take(b); }
    val& operator=(const val& b) {
        if (on_heap() || b.on_heap()) return *this = val(b);
        copy_bytes(b);
        return *this;
    }
    val& operator=(val&& b) noexcept {
        if (this == &b) return *this;
        release();
        take(b);
        return *this;
    }
    ~val() { release(); }
    void swap(val& b) noexcept { std::swap(*this, b); }

    const val_info& info() const { return type; }
    bool is_null() const { return type.type == kind_null; }
    bool is_same_type(const val& b) const { return type == b.type; }
    // A quick check for the same type and bytes. Always false for long texts.
    bool is_same(const val& b) const {
        return !on_heap() && std::memcmp(static_cast<const void*>(this), &b, sizeof b) == 0;
    }

    // The caller must know the type: a number read as another one gives its low bytes. A text is
    // cut to N - 1 bytes; any other value reads as an empty text.
    template <column_value T>
    explicit operator T() const;
    // Valid until the value changes; empty when it is no string.
    xstring_view text() const { return {data(), length}; }

    // The bytes of the value as columns store them: little-endian numbers, the fields of dates, the
    // characters of a text. None for NULL.
    xstring_view bytes() const;

    // Numbers compare by value whatever their types, texts across capacities, different kinds by
    // their type byte. Every comparison with NULL or NaN is false, so these equal nothing; to sort,
    // group or search, use order<val> below.
    bool operator==(const val& b) const;
    bool operator<(const val& b) const;
    bool operator>(const val& b) const { return b < *this; }

    // A number converts the right value to its own type. text + text is cut to the left one's
    // type, and text + anything else is the text. Dates and times support only -, with their own
    // type. The rest gives NULL.
    val operator+(const val& b) const;
    val operator-(const val& b) const;
    val operator*(const val& b) const;
    val operator/(const val& b) const;
    // The mean of n values with this total. Integers give i64 or u64, signed like the total.
    val div(u64 n) const;

    // --- conversions (val_convert.cpp) ---
    // Integers keep their low bits, unchecked: values for a column go through val_to_column
    // instead. Only force parses a text as a number, as far as it is one: "12ab" is 12, "ab" 0.
    static val val_x2i08(const val& v, bool force);
    static val val_x2u08(const val& v, bool force);
    static val val_x2i16(const val& v, bool force);
    static val val_x2u16(const val& v, bool force);
    static val val_x2i32(const val& v, bool force);
    static val val_x2u32(const val& v, bool force);
    static val val_x2i64(const val& v, bool force);
    static val val_x2u64(const val& v, bool force);
    static val val_x2flt(const val& v, bool force);
    static val val_x2dbl(const val& v, bool force);
    // Texts have the forms 2024-03-01, 12:00:00.25 and both with one byte between them; anything
    // after that is ignored.
    static val val_x2date(const val& v);
    static val val_x2time(const val& v);
    static val val_x2datetime(const val& v);
    // The display text, cut to the capacity of the string type.
    static val x2str(const val& v, const val_info& target);
    static val val_x2str4(const val& v) { return x2str(v, column_type<fs_str<4>>::info); }
    static val val_x2str8(const val& v) { return x2str(v, column_type<fs_str<8>>::info); }
    static val val_x2str16(const val& v) { return x2str(v, column_type<fs_str<16>>::info); }
    static val val_x2str32(const val& v) { return x2str(v, column_type<fs_str<32>>::info); }
    static val val_x2str64(const val& v) { return x2str(v, column_type<fs_str<64>>::info); }
    static val val_x2str128(const val& v) { return x2str(v, column_type<fs_str<128>>::info); }
    static val val_x2str256(const val& v) { return x2str(v, column_type<fs_str<256>>::info); }

    // To the type of the descriptor; force parses texts as numbers.
    static val val_x2val(const val& v, const val_info& target);
    static val val_x2val_force(const val& v, const val_info& target);

    // A number as the integer type of the descriptor, or as a double for the float types.
    static val int2val(i64 n, const val_info& target);
    static val uint2val(u64 n, const val_info& target);
    static val flt2val(double d, const val_info& target);

    // A string256 of the first 255 bytes; NULL for more than 256.
    static val fs_from_str(const char* text, u64 len);
    static val fs_from_str(const xstring_view& text) { return fs_from_str(text.data, text.length); }
    // Two digits for each byte. Decoding stops at a pair that isn't hexadecimal; the remaining
    // bytes are 0. More than 513 digits give NULL.
    static val val_hex2str(const char* hex, u64 len);
    static val val_raw2hex(const val& v);

    // --- texts (val_text.cpp) ---
    // What shells and x2str show: 9 decimals for a float, 17 for a double. NULL is empty.
    static xstring as_str(const val& v) {
        text_room room;
        return xstring(as_str(v, room));
    }
    // The same without an allocation: a view of the value's own text or of room.
    static xstring_view as_str(const val& v, text_room& room);
    // The length of that text. Faster than writing it.
    static u64 str_length(const val& v);
    // Like as_str, but the text reads back exactly: a float or double has the digits that it needs,
    // and February 30 is written as the real day that it counts as. For the cells of CSV files.
    static xstring_view exact_str(const val& v, text_room& room);
    // For messages: numbers as they are, everything else in quotes.
    static xstring shown_str(const val& v);
    // A literal of the SQL dialect that reads back as this value.
    static xstring format_str(const val& v);

    // --- operators (val_ops.cpp) ---
    // NULL for a NULL operand, kinds that don't go together and a division by zero. Two integers of
    // at most 2 bytes give i32, others u32 or u64 when both are unsigned, i64 when not. A result
    // out of that range is i64 or u64, or NULL when neither holds it. With a double the result is
    // double, otherwise with a float it is float. Dates subtract to i32 days, times and datetimes
    // to i64 nanoseconds, NULL beyond 292 years. Texts concatenate to a string256, NULL above 256
    // bytes.
    static val val_plus(const val& a, const val& b);
    static val val_minus(const val& a, const val& b);
    static val val_mul(const val& a, const val& b);
    static val val_div(const val& a, const val& b);
    static val val_mod(const val& a, const val& b);
    static val val_negate(const val& a);

    // u08 1 or 0, by the comparisons above.
    static val val_rlt_eq(const val& a, const val& b);
    static val val_rlt_gt(const val& a, const val& b);
    static val val_rlt_ge(const val& a, const val& b);
    static val val_rlt_lt(const val& a, const val& b);
    static val val_rlt_le(const val& a, const val& b);

    static bool int2bool(const val& a);
    static val val_lgc_and(const val& a, const val& b);
    static val val_lgc_or(const val& a, const val& b);
    static val val_lgc_not(const val& a);

    // On the zero-extended bits. The result is i32 for at most 2 bytes, u32 for 4, u64 for 8.
    static val val_bit_and(const val& a, const val& b);
    static val val_bit_or(const val& a, const val& b);
    static val val_bit_xor(const val& a, const val& b);
    static val val_bit_not(const val& a);
    static val val_shift_l(const val& a, const val& b);
    static val val_shift_r(const val& a, const val& b);

    // --- numeric functions (val_ops.cpp); all but abs give double ---
    static val val_abs(const val& a);
    static val val_ceil(const val& a);
    static val val_floor(const val& a);
    static val val_round(const val& a);
    static val val_sqrt(const val& a);
    static val val_exp(const val& a);
    static val val_log(const val& a);
    static val val_log2(const val& a);
    static val val_log10(const val& a);
    static val val_log1p(const val& a);
    static val val_sin(const val& a);
    static val val_cos(const val& a);
    static val val_tan(const val& a);
    static val val_asin(const val& a);
    static val val_acos(const val& a);
    static val val_atan(const val& a);
    static val val_pow(const val& base, const val& exponent);

    // --- bytes of a value, for embedding programs (db/tools/val_pack.cpp) ---
    // parse functions return the bytes used; 0, without a change, when there are too few.
    xstring pack_vi() const;
    static u64 parse_vi(const char* from, val_info& out);  // takes 3 bytes
    xstring pack_val() const;
    u64 parse_val(const char* from, u64 size, const val_info& info);
    xstring pack() const;
    u64 parse(const char* from, u64 size);
    static val val_hex2str(const xstring& hex);  // of any length

private:
    static constexpr u64 inline_size = 19;

    // Only texts have a length: no other value is ever on the heap.
    bool on_heap() const { return length > inline_size; }
    char* heap() const {
        char* text;
        std::memcpy(&text, payload, sizeof text);
        return text;
    }
    const char* data() const { return on_heap() ? heap() : payload; }
    char* make_text(u16 n);

    void copy_bytes(const val& b) { std::memcpy(static_cast<void*>(this), &b, sizeof b); }
    // Leaves b a NULL with a payload of zeros.
    void take(val& b) noexcept {
        copy_bytes(b);
        b.copy_bytes(val());
    }
    void release() {
        if (!on_heap()) return;
        adt::fair_part::give(length);
        delete[] heap();
    }

    // A number (unused bytes are 0), a short text or the address of a long one.
    alignas(8) char payload[inline_size] = {};
    val_info type;
    u16 length = 0;  // of a text
};

static_assert(sizeof(val) == 24);

// How a value fits a column.
enum class fit : u8 {
    taken,
    null,          // NULL, or not convertible to the column's type
    out_of_range,  // a number or CSV text that the column can't hold
};

// Converts every value that enters a column: inserts, updates, fills. Texts are cut to the column's
// capacity, integer columns drop fractions; a number out of the column's range is refused.
fit val_to_column(const val& v, const val_info& column, val& out);

// The same for a CSV cell, which must hold exactly a value of the type: 12, 3.0 and 1e3 are
// integers; 1.5, 12x and texts beyond the column's capacity are refused. Blanks around a number are
// ignored. An empty cell is 0, 0000-00-00, 00:00:00 or an empty text.
template <column_value T>
fit text_to_column(const xstring_view& text, T& out);

template <column_value T>
val::val(const T& v) : type(column_type<T>::info) {
    if constexpr (column_type<T>::info.is_string())
        std::memcpy(make_text(static_cast<u16>(v.size())), v.text, v.size());
    else
        std::memcpy(payload, &v, sizeof v);
}

template <column_value T>
val::operator T() const {
    if constexpr (column_type<T>::info.is_string()) {
        return T(data(), length);
    } else {
        T v;
        std::memcpy(&v, payload, sizeof v);
        return v;
    }
}

}  // namespace vor::db::disk

namespace vor::db {

// A table or column name as SQL reads it: bare, in [ ], or in [ ] with every byte as \x61.
adt::string::xstring normal_name(const adt::string::xstring_view& name);
// A text as an SQL literal in double quotes, with every byte as \x61 when one needs an escape.
adt::string::xstring normal_string(const adt::string::xstring_view& text);

}  // namespace vor::db

namespace vor::adt {

// The total order for sorting, grouping, sets and joins: NULL, numbers by value with NaN last,
// texts, dates, times, datetimes. NULL equals NULL here and NaN equals NaN.
template <>
struct order<db::disk::val> {
    static i64 cmp(const db::disk::val& a, const db::disk::val& b);
};

}  // namespace vor::adt
