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

constexpr val_info verdict = column_type<u8>::info;  // of comparisons and logic

#define VOR_NAME(name) #name,
constexpr xstring_view row_functions[] = {VOR_ROW_FN_LIST(VOR_NAME)};
#undef VOR_NAME

// A reg_match has as many rows as its texts, whatever its patterns have.
bool has_one_pattern(const node& reg_match) {
    const node* pattern = nullptr;
    if (const node* list = child(reg_match, r_arg_lst))
        for (const node& part : children(*list))
            if (part.type == r_expr) pattern = only(part, r_constant);
    return pattern;
}

bool is_row_function(const node& call) {
    const xstring_view name = call.first()->text();
    if (name == "reg_match") return has_one_pattern(call);
    const auto end = std::end(row_functions);
    return std::find(std::begin(row_functions), end, name) != end;
}

// All that is known of a part is an example of its values, which is refused wherever one of them
// is: so a text reads as no date. A constant is its own. NULL: the part may be refused.
val example_of(const val_info& type) {
    const val some_day(vor::date_time{{2000, 1, 1}, {}});
    return val::val_x2val(type.is_temporal() ? some_day : val(u8{1}), type);
}

val example_of(const node& part, const type_finder& types);

val of_call(const node& call, const type_finder& types) {
    const node* list = child(call, r_arg_lst);
    if (!list || !is_row_function(call)) return {};
    adt::vector<col> arguments;
    for (const node& part : children(*list)) {
        if (part.type != r_expr) continue;
        const val argument = example_of(part, types);
        if (argument.is_null()) return {};
        arguments.resize(arguments.size + 1);
        arguments[arguments.size - 1].add(0, argument);
    }
    col result;
    return find_fn(call.first()->text())(result, arguments) ? example_of(result.kind()) : val();
}

val of_primary(const node& primary, const type_finder& types) {
    const node& part = primary.single() ? *primary.first() : *child(primary, r_expr);
    if (part.type == r_constant) return eval_constant(part);
    if (part.type == r_expr) return example_of(part, types);
    if (part.type == r_fn_expr) return of_call(part, types);
    return example_of(types(fot_name(part)));
}

val of_sign(const node& unary, const type_finder& types) {
    if (*unary.start != '!') return {};
    const val operand = example_of(*child(unary, r_unary_expr), types);
    return operand.info().is_unsigned() ? example_of(verdict) : val();
}

// An operator that takes nothing that this one refuses.
col_op strictest(const node& level, const node& sign) {
    switch (level.type) {
        case r_lgc_or_expr:
        case r_lgc_and_expr:
            return col_op::lgc_and;
        case r_eqt_expr:
        case r_rlt_expr:
            return col_op::rlt_lt;
        case r_ative_expr:
            return *sign.start == '-' ? col_op::subtract : col_op::plus;
        case r_mtive_expr:
            return col_op::mul;
        default:
            return col_op::bit_and;
    }
}

val of_operators(const node& level, const type_finder& types) {
    const node* sign = nullptr;
    col out;
    for (const node& part : children(level)) {
        if (part.type == r_literal) sign = &part;
        if (part.type == r_literal || part.type == r_igs) continue;
        col operand;
        operand.add(0, example_of(part, types));
        if (operand.values[0].is_null()) return {};
        if (!sign)
            out = operand;
        else if (!col::eval(strictest(level, *sign), out, operand))
            return {};
    }
    // What is computed of integers may be negative.
    const val_info type = out.kind();
    return example_of(type.is_integer() && !(type == verdict) ? column_type<i64>::info : type);
}

val example_of(const node& part, const type_finder& types) {
    const node* at = &part;
    while (at->type != r_pri_expr && at->single()) at = at->first();
    return at->type == r_pri_expr     ? of_primary(*at, types)
           : at->type == r_unary_expr ? of_sign(*at, types)
                                      : of_operators(*at, types);
}

}  // namespace

bool is_random(const node& part) {
    return calls_function(part, "rand") ||
           any_within(part, [](const node& n) { return is_literal(n, "rand"); });
}

bool suits_each(const node& part) {
    return !any_within(part,
                       [](const node& n) { return n.type == r_fn_expr && !is_row_function(n); });
}

bool never_fails(const node& expr, const type_finder& type_of) {
    return sure_type(expr, type_of).is_valid();
}

val_info sure_type(const node& expr, const type_finder& type_of) {
    const util::muted quiet;
    return example_of(*expr.first(), type_of).info();
}

bool is_sure_total(const node& expr, const type_finder& type_of) {
    const node* call = only(*expr.first(), r_fn_expr);
    const node* argument = call ? child(*call, r_arg_lst) : nullptr;
    if (!argument || !argument->single()) return false;
    const util::muted quiet;
    const val_info values = example_of(*argument, type_of).info();
    const xstring_view fn = call->first()->text();
    if (fn == "avg") return values.is_numeric();
    return values.is_valid() && (fn == "count" || fn == "sum" || fn == "min" || fn == "max");
}

type_finder types_in(const disk::tab& table) {
    return [&table](const xstring& name) {
        val_info type;
        table.vi_of(name, type);
        return type;
    };
}

bool shows_each_row(const node& select, const disk::tab* table, const type_finder& around) {
    const node& select_one = *select.first();
    if (!table || !select.single() || child(select_one, r_dataset_post)) return false;
    for (const node& part : children(*child(select_one, r_exprs))) {
        if (part.type != r_expr) continue;
        const node* name = only(*part.first(), r_field_name);
        const node* constant = only(*part.first(), r_constant);
        const xstring known = name ? fot_name(*name) : xstring();
        if (name ? !around(known).is_valid() && !table->is_exists_field(known)
                 : !constant || eval_constant(*constant).is_null())
            return false;
    }
    return true;
}

}  // namespace vor::db::sql
