// Built-in functions on whole columns: totals, extremes, distinct values, rows by position.

#include <algorithm>

#include "db/fn_kernels.h"
#include "db/val_number.h"
#include "db/val_sort.h"
#include "util/refuse.h"

namespace vor::db::disk {

using namespace kind;

namespace {

u64 count_of(const col& arg) {
    return u64(val::val_x2u64(arg.values[0], true));
}

struct addition {
    static double apply(double a, double b) { return a + b; }
    static bool exceeds(wide a, wide b, wide* out) { return __builtin_add_overflow(a, b, out); }
    static val apply(const val& a, const val& b) { return val::val_plus(a, b); }
};
struct multiplication {
    static double apply(double a, double b) { return a * b; }
    static bool exceeds(wide a, wide b, wide* out) { return __builtin_mul_overflow(a, b, out); }
    static val apply(const val& a, const val& b) { return val::val_mul(a, b); }
};

// x1 op (x0), x2 op (...), ...: texts are concatenated with the last one first. Integers give a
// 64-bit total, which intermediate ones may exceed. Columns of integers and of floats skip the
// dispatch on the types of each pair. With parts above 1, the total is divided by it.
template <class Op>
val total_of(const col& arg, u64 parts = 1) {
    val total = arg.values[0];
    u64 i = 1;
    if (total.info().is_integer()) {
        constexpr wide too_large = wide{1} << 126;  // only a factor 0 leads back from here
        wide sum = integer_of(total);
        bool is_signed = total.info().sign == sign_signed;
        for (; i < arg.rows() && arg.values[i].info().is_integer(); ++i) {
            is_signed |= arg.values[i].info().sign == sign_signed;
            if (Op::exceeds(sum, integer_of(arg.values[i]), &sum)) sum = too_large;
        }
        if (i == arg.rows()) return exact_integer(sum / static_cast<wide>(parts), is_signed);
        total = exact_integer(sum, is_signed);
    } else if (total.info().is_float()) {
        // In double and rounded once: in float, the total of a million would be 1 % off.
        bool single = total.info().size == 2;
        double sum = float_of(total);
        for (; i < arg.rows() && arg.values[i].info().is_float(); ++i) {
            single = single && arg.values[i].info().size == 2;
            sum = Op::apply(float_of(arg.values[i]), sum);
        }
        if (i == arg.rows()) sum /= static_cast<double>(parts);
        total = single ? val(static_cast<float>(sum)) : val(sum);
        if (i == arg.rows()) return total;
    }
    for (; i < arg.rows(); ++i) total = Op::apply(arg.values[i], total);
    return parts == 1 ? total : total.div(parts);
}

// The first of the best values. NULL and NaN, which equal nothing, lose to all others.
template <class Better>
val best_of(const col& arg, Better better) {
    const val* const end = arg.values.end();
    const val* best = std::find_if(arg.values.begin(), end, [](const val& v) { return v == v; });
    if (best == end) return arg.values[0];
    for (const val* v = best + 1; v != end; ++v)
        if (better(*v, *best)) best = v;
    return *best;
}

// Rows at the given positions, with their ids.
template <class At>
bool pick_at(col& out, const col& from, u64 n, At at) {
    out.resize(n);
    for (u64 i = 0; i < n; ++i) {
        out.ids[i] = from.ids[at(i)];
        out.values[i] = from.values[at(i)];
    }
    return true;
}

bool pick_rows(col& out, const col& from, u64 position, u64 n) {
    return pick_at(out, from, n, [=](u64 i) { return position + i; });
}

// Positions of the first row of each distinct value, in the column's order.
adt::vector<u64> distinct(const adt::vector<val>& values) {
    // Sorting reverses equal values: the first one is last.
    adt::vector<u64> firsts;
    const adt::vector<u64> sorted = ascending(values, &firsts);
    for (u64& first : firsts) first = sorted[first - 1];
    std::sort(firsts.begin(), firsts.end());
    return firsts;
}

}  // namespace

bool col::eval_fn_count(col& out, const fn_args& args) {
    return args.size == 1 && one_row(out, val(args[0].rows()));
}

bool col::eval_fn_sum(col& out, const fn_args& args) {
    return takes(args, {any}) && one_row(out, total_of<addition>(args[0]));
}

bool col::eval_fn_product(col& out, const fn_args& args) {
    return takes(args, {any}) && one_row(out, total_of<multiplication>(args[0]));
}

bool col::eval_fn_avg(col& out, const fn_args& args) {
    return takes(args, {number}, "avg") &&
           one_row(out, total_of<addition>(args[0], args[0].rows()));
}

bool col::eval_fn_min(col& out, const fn_args& args) {
    return takes(args, {any}) &&
           one_row(out, best_of(args[0], [](const val& a, const val& b) { return a < b; }));
}

bool col::eval_fn_max(col& out, const fn_args& args) {
    return takes(args, {any}) &&
           one_row(out, best_of(args[0], [](const val& a, const val& b) { return a > b; }));
}

// The population variance; NULL when one of the values is NULL.
bool col::eval_fn_var(col& out, const fn_args& args) {
    if (!takes(args, {number}, "var")) return false;
    for (const val& v : args[0].values)
        if (v.is_null()) return one_row(out, val());
    const auto number_of = [](const val& v) { return double(val::val_x2dbl(v, true)); };
    const double n = double(args[0].rows());
    double total = 0, squares = 0;
    for (const val& v : args[0].values) total += number_of(v);
    const double mean = total / n;
    for (const val& v : args[0].values) squares += (number_of(v) - mean) * (number_of(v) - mean);
    return one_row(out, val(squares / n));
}

bool col::eval_fn_stddev(col& out, const fn_args& args) {
    if (!eval_fn_var(out, args)) return false;
    if (!out.values[0].is_null()) out.values[0] = val::val_sqrt(out.values[0]);
    return true;
}

bool col::eval_fn_unique(col& out, const fn_args& args) {
    if (!takes(args, {any})) return false;
    const adt::vector<u64> firsts = distinct(args[0].values);
    return pick_at(out, args[0], firsts.size, [&](u64 i) { return firsts[i]; });
}

bool col::eval_fn_count_unique(col& out, const fn_args& args) {
    return takes(args, {any}) && one_row(out, val(distinct(args[0].values).size));
}

bool col::eval_fn_sort(col& out, const fn_args& args) {
    if (!takes(args, {any})) return false;
    const adt::vector<u64> sorted = ascending(args[0].values);
    return pick_at(out, args[0], sorted.size, [&](u64 i) { return sorted[i]; });
}

bool col::eval_fn_min_k(col& out, const fn_args& args) {
    if (!takes(args, {any, count}, "min_k")) return false;
    const adt::vector<u64> sorted = ascending(args[0].values);
    return pick_at(out, args[0], std::min(sorted.size, count_of(args[1])),
                   [&](u64 i) { return sorted[i]; });
}

bool col::eval_fn_max_k(col& out, const fn_args& args) {
    if (!takes(args, {any, count}, "max_k")) return false;
    const adt::vector<u64> sorted = ascending(args[0].values);
    return pick_at(out, args[0], std::min(sorted.size, count_of(args[1])),
                   [&](u64 i) { return sorted[sorted.size - 1 - i]; });
}

bool col::eval_fn_first(col& out, const fn_args& args) {
    return takes(args, {any}) && pick_rows(out, args[0], 0, 1);
}

bool col::eval_fn_last(col& out, const fn_args& args) {
    return takes(args, {any}) && pick_rows(out, args[0], args[0].rows() - 1, 1);
}

bool col::eval_fn_first_k(col& out, const fn_args& args) {
    return takes(args, {any, count}, "first_k") &&
           pick_rows(out, args[0], 0, std::min(args[0].rows(), count_of(args[1])));
}

bool col::eval_fn_last_k(col& out, const fn_args& args) {
    if (!takes(args, {any, count}, "last_k")) return false;
    const u64 n = std::min(args[0].rows(), count_of(args[1]));
    return pick_rows(out, args[0], args[0].rows() - n, n);
}

// Positions count from 1. One outside the column fails.
bool col::eval_fn_nth(col& out, const fn_args& args) {
    if (!takes(args, {any, count}, "nth")) return false;
    const u64 n = count_of(args[1]);
    return n > 0 && n <= args[0].rows() && pick_rows(out, args[0], n - 1, 1);
}

bool col::eval_fn_range(col& out, const fn_args& args) {
    if (!takes(args, {any, any, any})) return false;
    for (u64 i = 1; i <= 2; ++i)
        if (!count(args[i].values[0].info()))
            return util::refuse("invalid param %lu in range\n", i);
    const u64 from = count_of(args[1]), to = std::min(count_of(args[2]), args[0].rows());
    return from > 0 && from <= to && pick_rows(out, args[0], from - 1, to - from + 1);
}

}  // namespace vor::db::disk
