// The twenty column types: their list, names and descriptors, the fixed text, the entry records.
//
// A type's index is its position in VOR_COLUMN_TYPES and in every table that has a row for each
// type. The catalogue files and the wire carry the three bytes of its descriptor.

#pragma once

#include <cstring>
#include <iterator>
#include <type_traits>

#include "adt/compare.h"
#include "adt/order.h"
#include "adt/types.h"
#include "adt/xstring.h"
#include "db/date.h"

namespace vor::db::disk {

// Text of at most N - 1 bytes: its length, its bytes, then zeros.
template <u16 N>
struct fs_str {
    u8 length = 0;
    char text[N - 1] = {};

    constexpr fs_str() = default;
    // Keeps the first N - 1 bytes.
    fs_str(const char* s, u64 n) : length(static_cast<u8>(n < N ? n : N - 1)) {
        if (length) std::memcpy(text, s, length);
    }

    // The length may come from a damaged file: it must not lead past the text.
    u64 size() const { return length < N ? length : N - 1; }
    adt::string::xstring_view view() const { return {text, size()}; }
};

// X(C++ type, SQL name, size code, sign, kind), in the order of the type index.
// clang-format off
#define VOR_COLUMN_TYPES(X)                                                    \
    X(i8,                            "i08",        0, sign_signed,   kind_integer)           \
    X(u8,                            "u08",        0, sign_unsigned, kind_integer)           \
    X(i16,                           "i16",        1, sign_signed,   kind_integer)           \
    X(u16,                           "u16",        1, sign_unsigned, kind_integer)           \
    X(i32,                           "i32",        2, sign_signed,   kind_integer)           \
    X(u32,                           "u32",        2, sign_unsigned, kind_integer)           \
    X(i64,                           "i64",        3, sign_signed,   kind_integer)           \
    X(u64,                           "u64",        3, sign_unsigned, kind_integer)           \
    X(float,                         "float",      2, sign_none,     kind_float)             \
    X(double,                        "double",     3, sign_none,     kind_float)             \
    X(vor::db::disk::fs_str<4>,      "string04",   4, sign_none,     kind_string)            \
    X(vor::db::disk::fs_str<8>,      "string08",   5, sign_none,     kind_string)            \
    X(vor::db::disk::fs_str<16>,     "string16",   6, sign_none,     kind_string)            \
    X(vor::db::disk::fs_str<32>,     "string32",   7, sign_none,     kind_string)            \
    X(vor::db::disk::fs_str<64>,     "string64",   8, sign_none,     kind_string)            \
    X(vor::db::disk::fs_str<128>,    "string128",  9, sign_none,     kind_string)            \
    X(vor::db::disk::fs_str<256>,    "string256", 10, sign_none,     kind_string)            \
    X(vor::date,                     "date",      11, sign_none,     kind_date)              \
    X(vor::time,                     "time",      11, sign_none,     kind_time)              \
    X(vor::date_time,                "datetime",  11, sign_none,     kind_datetime)
// clang-format on

constexpr u64 column_type_count = 20;
constexpr u8 no_column_type = 255;  // index of NULL and of malformed descriptors

enum value_sign : u8 { sign_signed, sign_unsigned, sign_none };
// Files and the wire hold these numbers: add new ones at the end. A switch that must handle every
// kind has no default, so that the compiler reports a missing one.
enum value_kind : u8 {
    kind_integer,
    kind_float,  // float and double, told apart by the size code
    kind_string,
    kind_date,
    kind_time,
    kind_datetime,
    kind_null,
};

// Compile-time facts about a column type, defined only for the twenty.
template <class T>
struct column_type;

template <class T>
concept column_value = requires {
    column_type<T>::index;
};

// Descriptor of a column or a value; by default that of NULL.
struct val_info {
    u8 size = 11;
    u8 sign = sign_none;
    u8 type = kind_null;

    constexpr val_info() = default;
    constexpr val_info(u8 size, u8 sign, u8 type) : size(size), sign(sign), type(type) {}
    // The descriptor of T; the value is ignored. Without a value: column_type<T>::info.
    template <column_value T>
    constexpr explicit val_info(const T&) : val_info(column_type<T>::info) {}

    constexpr bool operator==(const val_info&) const = default;

    constexpr bool is_valid() const { return type != kind_null; }
    constexpr bool is_integer() const { return type == kind_integer; }
    constexpr bool is_unsigned() const { return is_integer() && sign == sign_unsigned; }
    constexpr bool is_float() const { return type == kind_float; }  // or double
    constexpr bool is_numeric() const { return is_integer() || is_float(); }
    constexpr bool is_string() const { return type == kind_string; }
    constexpr bool is_temporal() const { return type >= kind_date && type <= kind_datetime; }

    // Type index, or no_column_type.
    constexpr u8 index() const;
    // Capacity in bytes, for the string types.
    constexpr u64 max_text() const {
        return size <= 4 ? 3 : size >= 10 ? 255 : (u64{1} << (size - 2)) - 1;
    }

    // The three bytes, as stored in the catalogues.
    adt::string::xstring as_str() const {
        const char bytes[] = {static_cast<char>(size), static_cast<char>(sign),
                              static_cast<char>(type)};
        return {bytes, as_str_size()};
    }
    static constexpr u64 as_str_size() { return 3; }
    void from_str(const adt::string::xstring_view& s) {
        *this = {static_cast<u8>(s.data[0]), static_cast<u8>(s.data[1]),
                 static_cast<u8>(s.data[2])};
    }
};

// Everything about the types by index.
constexpr const char* type_name_t[] = {
#define VOR_NAME(T, name, size, sign, kind) name,
    VOR_COLUMN_TYPES(VOR_NAME)
#undef VOR_NAME
};
constexpr val_info type_info_t[] = {
#define VOR_INFO(T, name, size, sign, kind) {size, sign, kind},
    VOR_COLUMN_TYPES(VOR_INFO)
#undef VOR_INFO
};
static_assert(std::size(type_name_t) == column_type_count);

// The index of a descriptor, at [kind][sign][size code].
struct type_index_table {
    u8 at[7][3][12];
    constexpr type_index_table() : at() {
        for (auto& kind : at)
            for (auto& sign : kind)
                for (u8& index : sign) index = no_column_type;
        for (u8 i = 0; i < column_type_count; ++i)
            at[type_info_t[i].type][type_info_t[i].sign][type_info_t[i].size] = i;
    }
};
constexpr type_index_table vi_idx_t;

constexpr u8 val_info::index() const {
    return type < 7 && sign < 3 && size < 12 ? vi_idx_t.at[type][sign][size] : no_column_type;
}

#define VOR_TRAITS(T, sql_name, size, sign, kind)         \
    template <>                                           \
    struct column_type<T> {                               \
        static constexpr val_info info{size, sign, kind}; \
        static constexpr u8 index = info.index();         \
        static constexpr const char* name = sql_name;     \
    };
VOR_COLUMN_TYPES(VOR_TRAITS)
#undef VOR_TRAITS

}  // namespace vor::db::disk

namespace vor::db {

// Entry of a column's row tree, and of every selection. One entry for each row id.
template <class T>
struct field_sv {
    u64 row_id = 0;
    T value{};
};

namespace mem {

// Entry of an index with unique keys: the value alone orders it, so an equal value is refused.
template <class T>
struct idx_sv : field_sv<T> {};

// Entry of an index that allows repeated keys: ordered by value, then by row id.
template <class T>
struct idx_rsv : field_sv<T> {};

}  // namespace mem

// Files hold these records: their widths are fixed, and they copy as bytes.
#define VOR_CHECK(T, ...)                                              \
    static_assert(sizeof(field_sv<T>) == 8 + (sizeof(T) + 7) / 8 * 8); \
    static_assert(sizeof(mem::idx_sv<T>) == sizeof(field_sv<T>));      \
    static_assert(sizeof(mem::idx_rsv<T>) == sizeof(field_sv<T>));     \
    static_assert(std::is_trivially_copyable_v<field_sv<T>>);
VOR_COLUMN_TYPES(VOR_CHECK)
#undef VOR_CHECK
static_assert(sizeof(field_sv<disk::fs_str<256>>) == 264);

}  // namespace vor::db

namespace vor::adt {

template <u16 N>
struct order<db::disk::fs_str<N>> {
    static i64 cmp(const db::disk::fs_str<N>& a, const db::disk::fs_str<N>& b) {
        return algorithm::str::compare(a.text, a.size(), b.text, b.size());
    }
};

// Entries compare with anything that has a row_id and a value, such as entries read in place in a
// record.
template <class T>
struct order<db::field_sv<T>> {
    static i64 cmp(const auto& a, const auto& b) { return order<u64>::cmp(a.row_id, b.row_id); }
};

template <class T>
struct order<db::mem::idx_sv<T>> {
    static i64 cmp(const auto& a, const auto& b) { return order<T>::cmp(a.value, b.value); }
};

template <class T>
struct order<db::mem::idx_rsv<T>> {
    static i64 cmp(const auto& a, const auto& b) {
        const i64 by_value = order<T>::cmp(a.value, b.value);
        return by_value ? by_value : order<u64>::cmp(a.row_id, b.row_id);
    }
};

}  // namespace vor::adt
