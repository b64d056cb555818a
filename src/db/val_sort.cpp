#include "db/val_sort.h"

#include <bit>
#include <cmath>

#include "algorithm/sort.h"

namespace vor::db::disk {

namespace {

// The leading bits of a value, in the order of order<val>: most comparisons end there, without a
// look at the values, which lie scattered in memory.
//
//   3 bits kind | 61 bits value
//
// Two equal prefixes mean equal values when both say all of theirs (whole).
struct prefix {
    u64 bits;
    bool whole;
};

constexpr u64 value_bits = 61;

prefix of_kind(u64 kind, u64 value, bool whole) {
    return {kind << value_bits | value, whole};
}

// NaN comes last, -0 counts as 0.
prefix of_number(const val& v) {
    constexpr double exact_integers = u64{1} << 53;
    const double d = double(val::val_x2dbl(v, false));
    if (d != d) return of_kind(1, (u64{1} << value_bits) - 1, true);
    const u64 bits = std::bit_cast<u64>(d + 0.0);
    const u64 ordered = bits >> 63 ? ~bits : bits | u64{1} << 63;
    return of_kind(
        1, ordered >> (64 - value_bits),
        bits << value_bits == 0 && (v.info().is_float() || std::abs(d) < exact_integers));
}

// The first seven bytes, which order as signed numbers. Missing ones look like 0x80.
prefix of_text(const xstring_view& text) {
    u64 bits = 0;
    for (u64 i = 0; i < 7; ++i) bits = bits << 8 | (i < text.length ? u8(text.data[i]) ^ 0x80 : 0);
    return of_kind(
        2, bits, text.length == 0 || (text.length <= 7 && u8(text.data[text.length - 1]) != 0x80));
}

prefix of_datetime(const date_time& v) {
    const u64 seconds = v.time.key() >> 32;
    return of_kind(5, u64{v.date.key()} << 24 | seconds, v.time.nanosecond == 0);
}

prefix prefix_of(const val& v) {
    switch (v.info().type) {
        case kind_integer:
        case kind_float:
            return of_number(v);
        case kind_string:
            return of_text(v.text());
        case kind_date:
            return of_kind(3, date(v).key(), true);
        case kind_time:
            return of_kind(4, time(v).key(), true);
        case kind_datetime:
            return of_datetime(date_time(v));
        default:
            return {0, true};
    }
}

struct item {
    u64 bits;
    u64 position : 63;
    u64 whole : 1;
};

}  // namespace

adt::vector<u64> ascending(const adt::vector<const val*>& cells, u64 rows) {
    using algorithm::sort::cg::merge_sort;
    const u64 keys = rows ? cells.size / rows : 0;
    adt::vector<item> items, scratch;
    items.reserve_exact(rows);
    scratch.reserve_exact(rows);
    for (u64 i = 0; i < rows; ++i) {
        const prefix first = keys ? prefix_of(*cells[i * keys]) : prefix{0, true};
        items.data[i] = {first.bits, i, first.whole};
    }
    merge_sort(items.data, rows, scratch.data,
               [](const item& a, const item& b) { return a.bits < b.bits; });

    const auto less = [&](const item& a, const item& b) {
        for (u64 k = 0; k < keys; ++k) {
            const i64 order =
                adt::order<val>::cmp(*cells[a.position * keys + k], *cells[b.position * keys + k]);
            if (order) return order < 0;
        }
        return false;
    };
    // Runs of equal prefixes are in reverse now; sorting turns equal rows round once more.
    item* const end = items.data + rows;
    for (item* run = items.data; run != end;) {
        bool settled = keys < 2;
        item* next = run;
        for (; next != end && next->bits == run->bits; ++next) settled &= next->whole;
        if (!settled && next - run > 1) {
            std::reverse(run, next);
            merge_sort(run, next - run, scratch.data, less);
        }
        run = next;
    }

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
