#include "db/number_ops.h"

namespace vor::db::disk {

namespace {

using col = dataset::col;

constexpr val_info of_double = column_type<double>::info;

bool is_all(const col& a, const val_info& type) {
    for (const val& v : a.values)
        if (!(v.info() == type)) return false;
    return true;
}

// Whether an i64 holds every value of the type.
bool is_small(const val_info& type) {
    return type.is_integer() && !(type.size == 3 && type.sign == sign_unsigned);
}

struct doubles {
    double operator()(const val& v) const { return double(v); }
};

struct integers {
    explicit integers(const val_info& type)
        : unused(64 - (8u << type.size)), is_signed(type.sign == sign_signed) {}
    i64 operator()(const val& v) const {
        const u64 bits = u64(v);
        return is_signed ? static_cast<i64>(bits << unused) >> unused : static_cast<i64>(bits);
    }
    u32 unused;
    bool is_signed;
};

// f gives the new value. A single row of b serves all rows of a.
template <class Left, class Right, class F>
bool apply(col& a, Left left, const col& b, Right right, F f) {
    const val* other = b.values.data;
    const u64 step = b.rows() > 1;
    for (val& v : a.values) {
        v = val(f(left(v), right(*other)));
        other += step;
    }
    return true;
}

template <class Left, class Right>
bool compare(col_op op, col& a, Left left, const col& b, Right right) {
    switch (op) {
        case col_op::rlt_gt:
            return apply(a, left, b, right, [](auto x, auto y) { return u8(x > y); });
        case col_op::rlt_ge:
            return apply(a, left, b, right, [](auto x, auto y) { return u8(x >= y); });
        case col_op::rlt_lt:
            return apply(a, left, b, right, [](auto x, auto y) { return u8(x < y); });
        case col_op::rlt_le:
            return apply(a, left, b, right, [](auto x, auto y) { return u8(x <= y); });
        case col_op::rlt_eqt:
            return apply(a, left, b, right, [](auto x, auto y) { return u8(x == y); });
        case col_op::rlt_neq:
            return apply(a, left, b, right, [](auto x, auto y) { return u8(x != y); });
        default:
            return false;
    }
}

// A division by 0 gives NULL, so only a single divisor other than 0 is handled here.
bool compute(col_op op, col& a, const col& b) {
    constexpr doubles read;
    switch (op) {
        case col_op::plus:
            return apply(a, read, b, read, [](double x, double y) { return x + y; });
        case col_op::subtract:
            return apply(a, read, b, read, [](double x, double y) { return x - y; });
        case col_op::mul:
            return apply(a, read, b, read, [](double x, double y) { return x * y; });
        case col_op::div:
            if (b.rows() > 1 || double(b.values[0]) == 0) return false;
            return apply(a, read, b, read, [](double x, double y) { return x / y; });
        default:
            return compare(op, a, read, b, read);
    }
}

}  // namespace

bool eval_numbers(col_op op, col& a, const col& b) {
    const val_info left = a.values[0].info(), right = b.values[0].info();
    if (b.rows() > 1 && b.rows() != a.rows()) return false;
    if (is_small(left) && is_small(right))
        return op >= col_op::rlt_gt && is_all(a, left) && is_all(b, right) &&
               compare(op, a, integers(left), b, integers(right));
    if (!(left == of_double) || !is_all(a, left)) return false;
    if (right == of_double) return is_all(b, right) && compute(op, a, b);
    // Constants beside doubles are often written without a point: as unsigned integers.
    constexpr u64 exact = u64{1} << 53;
    if (b.rows() > 1 || !right.is_integer() || right.sign == sign_signed ||
        u64(b.values[0]) > exact)
        return false;
    col number;
    number.add(dataset::no_row, val(static_cast<double>(u64(b.values[0]))));
    return compute(op, a, number);
}

}  // namespace vor::db::disk
