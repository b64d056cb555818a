#include "db/sql/sure_expr.h"

#include <algorithm>

#include "db/disk/tab.h"
#include "db/fn.h"
#include "db/fn_list.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::col_op;
using disk::column_type;
using disk::val;
using disk::val_info;
using col = dataset::col;

namespace {

#define VOR_NAME(name) #name,
constexpr xstring_view row_functions[] = {VOR_ROW_FN_LIST(VOR_NAME)};
#undef VOR_NAME

bool is_row_function(const node& call) {
    const xstring_view name = call.first()->text();
    if (name == "reg_match") {  // has one value for each text, however many patterns there are
        const node* list = child(call, r_arg_lst);
        return list && !list->single() && only(next(*list->first(), r_expr), r_constant);
    }
    const auto end = std::end(row_functions);
    return std::find(std::begin(row_functions), end, name) != end;
}

// A part is represented by an example of its values that is refused wherever any of them is: an
// example text, say, is not a date. A constant is its own example. An example without a row means
// that the part may be refused.
col example(const val& v) {
    col out;
    if (!v.is_null()) out.add(dataset::no_row, v);
    return out;
}

col example_of(const val_info& type) {
    const val some_day(vor::date_time{{2000, 1, 1}, {}});
    return example(val::val_x2val(type.is_temporal() ? some_day : val(u8{1}), type));
}

col example_of(const node& part, const type_finder& types);

col of_call(const node& call, const type_finder& types) {
    const node* list = child(call, r_arg_lst);
    if (!list || !is_row_function(call)) return {};
    adt::vector<col> arguments;
    for (const node& part : children(*list)) {
        if (part.type != r_expr) continue;
        arguments.push_back(example_of(part, types));
        if (arguments[arguments.size - 1].rows() == 0) return {};
    }
    col result;
    return find_fn(call.first()->text())(result, arguments) ? example_of(result.kind()) : col();
}

col of_sign(const node& unary, const type_finder& types) {
    const char sign = *unary.start;
    const col_op op = sign == '!' ? col_op::lgc_not : sign == '~' ? col_op::bit_not : col_op::minus;
    col out = example_of(*child(unary, r_unary_expr), types);
    return col::eval(op, out) ? example_of(out.kind()) : col();
}

// All operators of a level refuse the same operands, except + and -.
col_op operator_like(const node& level, const node& sign) {
    switch (level.type) {
        case r_lgc_or_expr:
        case r_lgc_and_expr:
            return col_op::lgc_and;
        case r_eqt_expr:
            return col_op::rlt_eqt;
        case r_rlt_expr:
            return col_op::rlt_lt;
        case r_shift_expr:
            return col_op::shift_l;
        case r_ative_expr:
            return *sign.start == '-' ? col_op::subtract : col_op::plus;
        case r_mtive_expr:
            return col_op::mul;
        default:
            return col_op::bit_and;
    }
}

col of_pair(col_op op, col a, const col& b) {
    if (!col::eval(op, a, b)) return {};
    const val_info type = a.kind();
    const bool may_be_negative =
        type.is_integer() && (op == col_op::plus || op == col_op::subtract || op == col_op::mul);
    return example_of(may_be_negative ? column_type<i64>::info : type);
}

col of_operators(const node& level, const type_finder& types) {
    const node* sign = nullptr;
    col out;
    for (const node& part : children(level)) {
        if (part.type == r_literal) sign = &part;
        if (part.type == r_literal || part.type == r_igs) continue;
        const col operand = example_of(part, types);
        out = sign ? of_pair(operator_like(level, *sign), out, operand) : operand;
    }
    return out;
}

col example_of(const node& part, const type_finder& types) {
    switch (part.type) {
        case r_constant:
            return example(eval_constant(part));
        case r_field:
            return example_of(types(fot_name(part)));
        case r_fn_expr:
            return of_call(part, types);
        case r_expr:  // an alias may follow
            return example_of(*part.first(), types);
    }
    if (part.single()) return example_of(*part.first(), types);
    if (part.type == r_pri_expr) return example_of(*child(part, r_expr), types);
    return part.type == r_unary_expr ? of_sign(part, types) : of_operators(part, types);
}

}  // namespace

bool is_random(const node& part) {
    return calls_function(part, "rand") ||
           any_within(part, [](const node& n) { return is_literal(n, "rand"); });
}

bool runs_once(const node& where) {
    return is_random(where) ||
           any_within(where, [](const node& part) { return part.type == r_select; });
}

bool suits_each(const node& part) {
    return !any_within(part,
                       [](const node& n) { return n.type == r_fn_expr && !is_row_function(n); });
}

val_info sure_type(const node& expr, const type_finder& type_of) {
    const util::muted quiet;
    return example_of(expr, type_of).kind();
}

val_info type_for_each_row(const node& expr, const type_finder& type_of) {
    const auto is_logic = [](const node& n) {
        return (n.type == r_lgc_or_expr || n.type == r_lgc_and_expr) && !n.single();
    };
    const bool names_columns = any_within(expr, [](const node& n) { return n.type == r_field; });
    return names_columns && !any_within(expr, is_logic) ? sure_type(expr, type_of) : val_info();
}

val_info sure_total(const node& expr, const type_finder& type_of) {
    const util::muted quiet;
    const node* call = only(*expr.first(), r_fn_expr);
    const node* list = call ? child(*call, r_arg_lst) : nullptr;
    if (!list || !list->single()) return {};
    adt::vector<col> values;
    values.push_back(example_of(*list->first(), type_of));
    const xstring_view fn = call->first()->text();
    const bool is_total = fn == "count" || fn == "sum" || fn == "min" || fn == "max" ||
                          (fn == "avg" && values[0].kind().is_numeric());
    col total;
    return is_total && values[0].rows() && find_fn(fn)(total, values) ? total.kind() : val_info();
}

type_finder types_in(const disk::tab& table) {
    return [&table](const xstring& name) {
        val_info type;
        table.vi_of(name, type);
        return type;
    };
}

}  // namespace vor::db::sql
