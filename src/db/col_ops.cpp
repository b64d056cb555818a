// The operators of the dialect on whole columns: one table, one loop.

#include <algorithm>

#include "db/dataset.h"
#include "db/number_ops.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

using col = dataset::col;

// Which kinds an operator accepts. NULL always passes.

bool any(val_info, val_info) {
    return true;
}
bool both_numeric(val_info a, val_info b) {
    return a.is_numeric() && b.is_numeric();
}
bool both_integer(val_info a, val_info b) {
    return a.is_integer() && b.is_integer();
}
bool addable(val_info a, val_info b) {
    return both_numeric(a, b) || (a.is_string() && b.is_string());
}
bool both_unsigned(val_info a, val_info b) {
    return a.is_unsigned() && b.is_unsigned();
}
// Dates and times go only with their own kind; all others mix freely.
bool same_temporality(val_info a, val_info b) {
    return a.type == b.type || !(a.is_temporal() || b.is_temporal());
}
bool subtractable(val_info a, val_info b) {
    return !a.is_string() && !b.is_string() && same_temporality(a, b);
}
bool comparable(val_info a, val_info b) {
    return a.is_string() == b.is_string() && same_temporality(a, b);
}

val not_equal(const val& a, const val& b) {
    const val equal = val::val_rlt_eq(a, b);
    return val(u8{!(equal.info() == column_type<u8>::info && u8(equal) == 1)});
}

struct unary_op {
    const char* sign;
    bool (*accepts)(val_info);
    val (*apply)(const val&);
};

struct binary_op {
    const char* sign;
    bool (*accepts)(val_info, val_info);
    val (*apply)(const val&, const val&);
};

bool is_unsigned(val_info a) {
    return a.is_unsigned();
}
bool is_numeric(val_info a) {
    return a.is_numeric();
}

// In the order of col_op.
const unary_op unary_ops[] = {
    {"!", is_unsigned, val::val_lgc_not},
    {"~", is_unsigned, val::val_bit_not},
    {"-", is_numeric, val::val_negate},
};
const binary_op binary_ops[] = {
    {"+", addable, val::val_plus},
    {"-", subtractable, val::val_minus},
    {"*", both_numeric, val::val_mul},
    {"/", both_numeric, val::val_div},
    {"%", both_numeric, val::val_mod},
    {"<<", both_unsigned, val::val_shift_l},
    {">>", both_unsigned, val::val_shift_r},
    {"&", both_unsigned, val::val_bit_and},
    {"|", both_unsigned, val::val_bit_or},
    {"^", both_unsigned, val::val_bit_xor},
    {">", comparable, val::val_rlt_gt},
    {">=", comparable, val::val_rlt_ge},
    {"<", comparable, val::val_rlt_lt},
    {"<=", comparable, val::val_rlt_le},
    {"==", any, val::val_rlt_eq},
    {"!=", any, not_equal},
    {"&&", both_integer, val::val_lgc_and},
    {"||", both_integer, val::val_lgc_or},
};

const unary_op& unary(col_op op) {
    return unary_ops[u8(op)];
}
const binary_op& binary(col_op op) {
    return binary_ops[u8(op) - u8(col_op::plus)];
}

bool takes(const unary_op& op, val_info a) {
    return !a.is_valid() || op.accepts(a);
}
bool takes(const binary_op& op, val_info a, val_info b) {
    return !a.is_valid() || !b.is_valid() || op.accepts(a, b);
}

// Repeats the last value; the new rows belong to no stored row.
void lengthen(col& a, u64 n) {
    const u64 from = a.rows();
    if (n <= from) return;
    const val last = a.values[from - 1];
    a.resize(n);
    for (u64 i = from; i < n; ++i) {
        a.ids[i] = 0;
        a.values[i] = last;
    }
}

bool not_supported(const char* sign) {
    return util::refuse("not support %s operator.\n", sign);
}

// After read_as has failed.
bool unreadable(const col& a, val_info type) {
    const val* text = a.values.begin();
    while (!text->info().is_string()) ++text;
    return util::refuse("%.*s is no %s.\n", val::shown_str(*text), type_name_t[type.index()]);
}

bool is_comparison(col_op op) {
    return op >= col_op::rlt_gt && op <= col_op::rlt_neq;
}

// Whether values of kind mine are converted to the other kind before the operation.
bool is_read(col_op op, val_info mine, val_info other) {
    const bool subtracts = op == col_op::subtract && !mine.is_string();
    return (subtracts || is_comparison(op)) && col::is_read_as(mine, other);
}

// a = b, converted to the type of a's first value. False when a value is out of its range.
bool assign(col& a, const col& b) {
    const val_info type = a.values[0].info();
    col out;
    out.resize(a.rows() > b.rows() ? a.rows() : b.rows());
    for (u64 i = 0; i < out.rows(); ++i) {
        out.ids[i] = dataset::no_row;
        if (val_to_column(b.val_at(i), type, out.values[i]) == fit::out_of_range) return false;
    }
    a = std::move(out);
    return true;
}

}  // namespace

bool dataset::col::is_read_as(val_info mine, val_info other) {
    return (mine.is_string() && other.is_temporal()) ||
           (mine.type == kind_date && other.type == kind_datetime);
}

bool dataset::col::read_as(val_info other) {
    for (val& v : values) {
        if (!is_read_as(v.info(), other)) continue;
        val read = val::val_x2val(v, other);
        if (read.is_null()) return false;
        v = std::move(read);
    }
    return true;
}

bool dataset::col::eval(col_op op, col& a, bool each) {
    if (a.rows() == 0) return false;
    const unary_op& table = unary(op);
    if (each) {
        for (const val& v : a.values)
            if (!takes(table, v.info())) return false;
    } else if (!takes(table, a.kind())) {
        return not_supported(table.sign);
    }
    for (val& v : a.values) v = table.apply(v);
    return true;
}

bool dataset::col::eval(col_op op, col& a, const col& b, bool each) {
    if (a.rows() == 0 || b.rows() == 0) return false;
    if (op == col_op::agn) return assign(a, b);
    if (a.rows() >= b.rows() && eval_numbers(op, a, b)) return true;
    const binary_op& table = binary(op);
    const val_info left = a.kind(), right = b.kind();
    if (is_read(op, left, right)) {
        col read = a;
        if (!read.read_as(right)) return !each && unreadable(read, right);
        if (!eval(op, read, b, each)) return false;
        a = std::move(read);
        return true;
    }
    if (is_read(op, right, left)) {
        col read = b;
        if (!read.read_as(left)) return !each && unreadable(read, left);
        return eval(op, a, read, each);
    }
    if (each) {
        for (u64 i = 0; i < std::max(a.rows(), b.rows()); ++i)
            if (!takes(table, a.val_at(i).info(), b.val_at(i).info())) return false;
    } else if (!takes(table, left, right)) {
        return not_supported(table.sign);
    }
    lengthen(a, b.rows());
    for (u64 i = 0; i < a.rows(); ++i) a.values[i] = table.apply(a.values[i], b.val_at(i));
    return true;
}

bool dataset::col::decided(col_op op) const {
    const bool settled = op == col_op::lgc_or;
    for (const val& v : values)
        if (bool(u8(v)) != settled) return false;
    return true;
}

bool dataset::recompute(col_op op, u64 column, const col& operand) {
    if (empty()) return false;
    if (op == col_op::agn) {
        for (u64 i = 0; i < rows(); ++i) lines[i].values[column] = operand.val_at(i);
        return true;
    }

    const binary_op& table = binary(op);
    const auto accepts = op == col_op::subtract ? both_numeric : table.accepts;
    const val_info left = kind(column), right = operand.kind();
    if (left.is_valid() && right.is_valid() && !accepts(left, right))
        return util::refuse(op == col_op::plus && left.is_string() != right.is_string()
                                ? "not same string in %s= operator.\n"
                                : "not support %s= operator.\n",
                            table.sign);
    for (u64 i = 0; i < rows(); ++i) {
        val& cell = lines[i].values[column];
        cell = table.apply(cell, operand.val_at(i));
    }
    return true;
}

}  // namespace vor::db::disk
