// What a condition on a column selects.

#pragma once

#include "adt/order.h"
#include "adt/types.h"

namespace vor::db::disk {

// a and b are the condition's operands: values for the comparisons, otherwise counts and positions
// as u64. Positions count rows from 1 in row-id order; all other rows come in value order.
enum class op_type : i32 {
    all = 0,
    max_k = 1,  // the last a rows, or all there are
    min_k = 2,
    max = 3,
    min = 4,
    eq = 5,
    gt = 6,
    lt = 7,
    ge = 8,
    le = 9,
    btw_lege = 10,  // a <= x <= b
    btw_ltge = 11,  // a <= x <  b
    btw_legt = 12,  // a <  x <= b
    btw_ltgt = 13,  // a <  x <  b
    nth = 14,       // the row at position a
    first = 15,
    last = 16,
    range = 17,     // the rows at positions a to b, both included
    first_k = 18,   // the first a rows, or all there are, from row id b on
    last_k = 19,    // the last a rows, or all there are; if b isn't 0, of those before row id b
    one_each = 20,  // the first row of each value
};

// What each code selects: the rows within two bounds, and at most how many of them.
struct selection {
    enum place : u8 { by_value, by_position };
    enum bound : u8 { open, at_a, after_a, before_a, at_b, before_b };
    enum amount : u8 { every, one, a_many, one_each };

    place of;
    bound from = open;
    bound to = open;
    amount most = every;
    bool from_end = false;

    static const selection table[21];
    static const selection& of_code(op_type op) { return table[static_cast<i32>(op)]; }
};

inline constexpr selection selection::table[21] = {
    {by_position},                            // all
    {by_value, open, open, a_many, true},     // max_k
    {by_value, open, open, a_many},           // min_k
    {by_value, open, open, one, true},        // max
    {by_value, open, open, one},              // min
    {by_value, at_a, at_a},                   // eq
    {by_value, after_a, open},                // gt
    {by_value, open, before_a},               // lt
    {by_value, at_a, open},                   // ge
    {by_value, open, at_a},                   // le
    {by_value, at_a, at_b},                   // btw_lege
    {by_value, at_a, before_b},               // btw_ltge
    {by_value, after_a, at_b},                // btw_legt
    {by_value, after_a, before_b},            // btw_ltgt
    {by_position, at_a, at_a},                // nth
    {by_position, open, open, one},           // first
    {by_position, open, open, one, true},     // last
    {by_position, at_a, at_b},                // range
    {by_position, open, open, a_many},        // first_k
    {by_position, open, open, a_many, true},  // last_k
    {by_value, open, open, one_each},         // one_each
};

// The ids from first to last.
struct row_stretch {
    u64 first = 0;
    u64 last = ~u64{0};

    bool is_part() const { return first || ~last; }
};

// A range of values. A null end is unbounded.
template <class T>
struct bounds {
    const T* lo = nullptr;
    const T* hi = nullptr;
    bool above_lo = false;  // lo itself is outside
    bool below_hi = false;  // hi itself is outside
    // Of the rows with the value lo, only those from id rows.first on are inside; of those with the
    // value hi, only those up to rows.last. A direct-mapped index ignores this.
    row_stretch rows = {};

    // Looks at the value alone.
    bool has(const T& v) const {
        const i64 from = lo ? adt::order<T>::cmp(v, *lo) : 1;
        const i64 to = hi ? adt::order<T>::cmp(v, *hi) : -1;
        return (above_lo ? from > 0 : from >= 0) && (below_hi ? to < 0 : to <= 0);
    }
};

// How many rows are wanted at most, and whether the first or the last ones.
struct portion {
    u64 most = ~u64{0};
    bool from_end = false;
};

}  // namespace vor::db::disk
