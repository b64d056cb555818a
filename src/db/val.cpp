#include "db/val.h"

#include <algorithm>

#include "adt/compare.h"
#include "db/val_number.h"

namespace vor::db::disk {

char* val::make_text(u16 n) {
    char* text = payload;
    if (n > inline_size) {
        adt::fair_part::take(n);
        text = new char[n];
        std::memcpy(payload, &text, sizeof text);
    }
    length = n;
    return text;
}

val val::from_bytes(const val_info& type, const char* data, u64 n) {
    val v;
    if (type.index() == no_column_type) return v;
    v.type = type;
    n = std::min(n, type.is_string() ? type.max_text() : v.bytes().length);
    if (n) std::memcpy(type.is_string() ? v.make_text(static_cast<u16>(n)) : v.payload, data, n);
    return v;
}

xstring_view val::bytes() const {
    switch (value_kind(type.type)) {
        case kind_integer:
        case kind_float:
            return {payload, u64{1} << (type.size & 3)};
        case kind_string:
            return text();
        case kind_date:
            return {payload, sizeof(vor::date)};
        case kind_time:
            return {payload, sizeof(vor::time)};
        case kind_datetime:
            return {payload, sizeof(vor::date_time)};
        case kind_null:
            break;
    }
    return {payload, 0};
}

namespace {

// Kinds whose values compare with each other share a rank.
u32 rank_of(const val_info& type) {
    if (!type.is_valid()) return 0;
    return type.is_numeric() ? 1 : type.type;
}

wide_float exact_of(const val& v) {
    return v.info().is_float() ? float_of(v) : static_cast<wide_float>(integer_of(v));
}

i64 cmp_numbers(const val& a, const val& b) {
    if (a.info().is_float() && b.info().is_float())
        return adt::order<double>::cmp(float_of(a), float_of(b));
    if (a.info().is_float() || b.info().is_float())
        return adt::order<wide_float>::cmp(exact_of(a), exact_of(b));
    const wide x = integer_of(a), y = integer_of(b);
    return (x > y) - (x < y);
}

template <class T>
i64 cmp_as(const val& a, const val& b) {
    return adt::order<T>::cmp(T(a), T(b));
}

// Neither equal to, less than nor greater than anything.
bool is_unordered(const val& v) {
    return v.is_null() || (v.info().is_float() && float_of(v) != float_of(v));
}

}  // namespace

bool val::operator==(const val& b) const {
    return adt::order<val>::cmp(*this, b) == 0 && !is_unordered(*this);
}

bool val::operator<(const val& b) const {
    return adt::order<val>::cmp(*this, b) < 0 && !is_unordered(*this) && !is_unordered(b);
}

}  // namespace vor::db::disk

namespace vor::adt {

i64 order<db::disk::val>::cmp(const db::disk::val& a, const db::disk::val& b) {
    using namespace db::disk;
    const u32 rank = rank_of(a.info()), other = rank_of(b.info());
    if (rank != other) return i64{rank} - i64{other};
    switch (value_kind(a.info().type)) {
        case kind_integer:
        case kind_float:
            return cmp_numbers(a, b);
        case kind_string:
            return algorithm::str::compare(a.text(), b.text());
        case kind_date:
            return cmp_as<date>(a, b);
        case kind_time:
            return cmp_as<time>(a, b);
        case kind_datetime:
            return cmp_as<date_time>(a, b);
        case kind_null:
            break;
    }
    return 0;
}

}  // namespace vor::adt
