#include "db/val_sort.h"

#include <bit>

#include "algorithm/sort.h"

namespace vor::db::disk {

namespace {

// A row with the leading bits of its first key: most comparisons end there, without a look at the
// values, which lie scattered in memory.
struct item {
    u64 prefix;
    u64 position;
};

constexpr u64 value_bits = 61;

// The leading 61 bits of the number, in its order: NaN last, -0 as 0.
u64 leading_bits(double d) {
    if (d != d) return (u64{1} << value_bits) - 1;
    const u64 bits = std::bit_cast<u64>(d + 0.0);
    return (bits >> 63 ? ~bits : bits | u64{1} << 63) >> (64 - value_bits);
}

// The first seven bytes, which order as signed numbers.
u64 leading_bits(const xstring_view& text) {
    u64 bits = 0;
    for (u64 i = 0; i < 7; ++i) bits = bits << 8 | (i < text.length ? u8(text.data[i]) ^ 0x80 : 0);
    return bits;
}

// Never orders two values against order<val>; equal prefixes decide nothing.
u64 order_prefix(const val& v) {
    const auto of_kind = [](u64 kind, u64 bits) { return kind << value_bits | bits; };
    switch (v.info().type) {
        case kind_integer:
        case kind_float:
            return of_kind(1, leading_bits(double(val::val_x2dbl(v, false))));
        case kind_string:
            return of_kind(2, leading_bits(v.text()));
        case kind_date:
            return of_kind(3, date(v).key());
        case kind_time:
            return of_kind(4, time(v).key());
        case kind_datetime: {
            const auto [day, moment] = date_time(v);
            return of_kind(5, u64{day.key()} << 24 | moment.key() >> 32);
        }
        default:
            return 0;
    }
}

}  // namespace

adt::vector<u64> ascending(const adt::vector<const val*>& cells, u64 rows) {
    const u64 keys = rows ? cells.size / rows : 0;
    adt::vector<item> items, scratch;
    items.reserve_exact(rows);
    scratch.reserve_exact(rows);
    for (u64 i = 0; i < rows; ++i) items.data[i] = {keys ? order_prefix(*cells[i * keys]) : 0, i};

    const auto less = [&](const item& a, const item& b) {
        if (a.prefix != b.prefix) return a.prefix < b.prefix;
        const val* const* x = cells.data + a.position * keys;
        const val* const* y = cells.data + b.position * keys;
        for (u64 k = 0; k < keys; ++k)
            if (const i64 order = adt::order<val>::cmp(*x[k], *y[k])) return order < 0;
        return false;
    };
    algorithm::sort::cg::merge_sort(items.data, rows, scratch.data, less);

    adt::vector<u64> positions;
    positions.reserve_exact(rows);
    positions.size = rows;
    for (u64 i = 0; i < rows; ++i) positions[i] = items.data[i].position;
    return positions;
}

adt::vector<u64> ascending(const adt::vector<val>& values) {
    adt::vector<const val*> cells;
    cells.reserve_exact(values.size);
    for (const val& v : values) cells.push_back(&v);
    return ascending(cells, values.size);
}

}  // namespace vor::db::disk
