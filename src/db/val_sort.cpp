#include "db/val_sort.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "algorithm/sort_by.h"
#include "db/val_number.h"

namespace vor::db::disk {

namespace {

// A value as a sequence of digits that sort like order<val>. Most comparisons are decided by the
// first digit, without reading the values, which lie scattered in memory.
//
//   3 bits kind | 61 bits value
struct digit {
    u64 bits;
    bool more;  // others follow
};

constexpr u64 value_bits = 61;

digit of_kind(u64 kind, u64 value, bool more = false) {
    return {kind << value_bits | value, more};
}

// First the high bits of the nearest double, then its last bits and the number's distance from it.
// NaN comes last, -0 counts as 0.
digit of_number(const val& v, u64 place) {
    constexpr u64 last_bits = 64 - value_bits, farthest = 1 << 11;
    constexpr double exact_integers = u64{1} << 53;
    const double d = v.info().is_float() ? float_of(v) : integer_as<double>(v);
    if (d != d) return of_kind(1, (u64{1} << value_bits) - 1);
    const u64 bits = std::bit_cast<u64>(d + 0.0);
    const u64 ordered = bits >> 63 ? ~bits : bits | u64{1} << 63;
    const bool whole = v.info().is_float() || std::abs(d) < exact_integers;
    if (place == 0) return of_kind(1, ordered >> last_bits, !whole || bits << value_bits != 0);
    const wide off = whole ? 0 : integer_of(v) - static_cast<wide>(d);
    return of_kind(1, (ordered & 7) * 2 * farthest + farthest + u64(off));
}

// Seven bytes at a time, compared as signed, then how many are left: a missing byte looks like
// 0x80.
digit of_text(const xstring_view& text, u64 place) {
    constexpr u64 step = 7;
    const u64 left = text.length - place * step;
    const char* const at = text.data + place * step;
    u64 bits = 0;
    for (u64 i = 0; i < step; ++i) bits = bits << 8 | (i < left ? u8(at[i]) ^ 0x80 : 0);
    return of_kind(2, bits << 4 | std::min(left, step + 1), left > step);
}

digit of_datetime(const date_time& v, u64 place) {
    const u64 seconds = v.time.key() >> 32;
    return of_kind(5, place ? v.time.nanosecond : u64{v.date.key()} << 24 | seconds, !place);
}

digit digit_of(const val& v, u64 place) {
    switch (value_kind(v.info().type)) {
        case kind_integer:
        case kind_float:
            return of_number(v, place);
        case kind_string:
            return of_text(v.text(), place);
        case kind_date:
            return of_kind(3, date(v).key());
        case kind_time:
            return of_kind(4, time(v).key());
        case kind_datetime:
            return of_datetime(date_time(v), place);
        case kind_null:
            break;
    }
    return {0, false};
}

struct item {
    u64 bits;
    u64 row : 63;
    u64 more : 1;

    bool operator<(const item& b) const { return bits < b.bits; }
};

class row_sorter {
public:
    // Rows with equal keys keep this initial order.
    row_sorter(const adt::vector<const val*>& cells, u64 rows, bool descending)
        : cells(cells), keys(rows ? cells.size / rows : 0), flip(descending ? ~u64{0} : 0) {
        items.reserve_raw(rows);
        scratch.reserve_raw(rows);
        items.size = rows;
        for (u64 i = 0; i < rows; ++i) items[i] = {0, descending ? i : rows - 1 - i, 0};
    }

    adt::vector<u64> first(u64 count, adt::vector<u64>* ends) {
        count = std::min(count, items.size);
        if (count) unsettled.push_back({0, items.size, 0, 0});
        while (unsettled.size) settle(unsettled[--unsettled.size], count);
        adt::vector<u64> positions;
        positions.reserve_raw(count);
        positions.size = count;
        for (u64 i = 0; i < count; ++i) {
            positions[i] = items[i].row;
            if (ends && items[i].more) ends->push_back(i + 1);
        }
        return positions;
    }

private:
    // Items that are equal in all digits before this one of this key.
    struct run {
        u64 from, to;
        u64 key, place;
    };

    // Sorts a run by its digit, as far as it lies among the first count items. Once the order of
    // equal items is final, more is set only in the last one: it marks the end of their run.
    void settle(const run r, u64 count) {
        item* const first = items.data + r.from;
        u64 n = r.to - r.from;
        for (item* i = first; r.key < keys && i != first + n; ++i) {
            const digit d = digit_of(*cells[i->row * keys + r.key], r.place);
            i->bits = d.bits ^ flip;
            i->more = d.more;
        }
        if (count < r.to) n = drop_behind(first, n, count - r.from);
        algorithm::sort_by([](const item& i) { return i.bits; }, first, n, scratch.data);
        for (u64 from = 0, to = 0; from < n && r.from + from < count; from = to) {
            bool more = false;
            for (; to < n && first[to].bits == first[from].bits; ++to) more |= first[to].more;
            if (to - from == 1 || (!more && r.key + 1 >= keys))
                first[to - 1].more = true;
            else if (more)
                unsettled.push_back({r.from + from, r.from + to, r.key, r.place + 1});
            else
                unsettled.push_back({r.from + from, r.from + to, r.key + 1, 0});
        }
    }

    // Keeps the first count items and those equal to the last of them. Returns their number.
    u64 drop_behind(item* run, u64 n, u64 count) {
        item* const last = scratch.data + count - 1;
        std::copy(run, run + n, scratch.data);
        std::nth_element(scratch.data, last, scratch.data + n);
        return std::remove_if(run, run + n, [=](const item& i) { return *last < i; }) - run;
    }

    const adt::vector<const val*>& cells;
    const u64 keys;
    const u64 flip;
    adt::vector<item> items, scratch;
    adt::vector<run> unsettled;
};

}  // namespace

// Datetimes within one second and neighbouring large numbers differ only in the second digit. Dates
// and times have a single one, which digit_of returns for both places: the sum is that digit times
// an odd number, so different ones stay different.
u64 distinct_bits(const val& v) {
    return digit_of(v, 0).bits + digit_of(v, 1).bits * 0x9E3779B97F4A7C14;
}

adt::vector<u64> sorted(const adt::vector<const val*>& cells, u64 rows, bool descending, u64 count,
                        adt::vector<u64>* ends) {
    return row_sorter(cells, rows, descending).first(count, ends);
}

adt::vector<u64> ascending(const adt::vector<val>& values, adt::vector<u64>* ends) {
    adt::vector<const val*> cells;
    cells.reserve_raw(values.size);
    for (const val& v : values) cells.push_back(&v);
    return sorted(cells, values.size, false, values.size, ends);
}

}  // namespace vor::db::disk
