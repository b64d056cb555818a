#include "db/sql/sure_expr.h"

#include <algorithm>

#include "db/disk/tab.h"
#include "db/fn_list.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"

namespace vor::db::sql {

namespace {

// What is known of a part's values. Operators take all numbers, except for those on bits, and
// logic takes what comparisons give.
enum class known : u8 { nothing, text, number, verdict };

known of_type(disk::val_info type) {
    return type.is_numeric() ? known::number : type.is_string() ? known::text : known::nothing;
}

known of(const node& part, const type_finder& types);

// Functions that give each row what they would give it alone, and what they take for sure: so many
// arguments of a kind.
struct function {
    xstring_view name;
    known argument = known::nothing;
    u64 count = 0;
    known result = known::nothing;
};
#define VOR_MATH(name) function{#name, known::number, 1, known::number},
constexpr function functions[] = {
    VOR_MATH_FN_LIST(VOR_MATH) VOR_MATH(abs)  // of <cmath>
    {"contain", known::text, 2, known::verdict},
    {"starts", known::text, 2, known::verdict},
    {"ends", known::text, 2, known::verdict},
    {"length", known::text, 1, known::number},
    {"find_first", known::text, 2, known::number},
    {"find_last", known::text, 2, known::number},
    {"lcase", known::text, 1, known::text},
    {"ucase", known::text, 1, known::text},
    {"trim", known::text, 1, known::text},
    {"reg_match", known::text, 2, known::number},
    {"substr"},
    {"year_of"},
    {"month_of"},
    {"day_of"},
    {"weekday"},
};
#undef VOR_MATH

const function* function_of(const node& call) {
    const xstring_view name = call.first()->text();
    const function* at = std::begin(functions);
    while (at != std::end(functions) && !(at->name == name)) ++at;
    return at == std::end(functions) ? nullptr : at;
}

known of_call(const node& call, const type_finder& types) {
    const function* fn = function_of(call);
    const node* arguments = child(call, r_arg_lst);
    if (!fn || !arguments) return known::nothing;
    u64 count = 0;
    for (const node& part : children(*arguments)) {
        if (part.type != r_expr) continue;
        const known argument = of(part, types);
        if (argument == known::nothing || std::min(argument, known::number) != fn->argument)
            return known::nothing;
        ++count;
    }
    return count == fn->count ? fn->result : known::nothing;
}

known of_primary(const node& primary, const type_finder& types) {
    const node& part = primary.single() ? *primary.first() : *child(primary, r_expr);
    if (part.type == r_constant) return of_type(eval_constant(part).info());
    if (part.type == r_expr) return of(part, types);
    if (part.type == r_fn_expr) return of_call(part, types);
    return part.type == r_field ? of_type(types(fot_name(part))) : known::nothing;
}

known of_operators(const node& level, const type_finder& types) {
    known least = known::verdict, most = known::nothing;
    for (const node& part : children(level)) {
        if (part.type == r_igs || part.type == r_literal) continue;
        const known operand = of(part, types);
        least = std::min(least, operand);
        most = std::max(most, operand);
    }
    const bool are_alike = least >= known::number || (least == known::text && most == least);
    switch (level.type) {
        case r_lgc_or_expr:
        case r_lgc_and_expr:
            return least == known::verdict ? known::verdict : known::nothing;
        case r_eqt_expr:
        case r_rlt_expr:
            return are_alike ? known::verdict : known::nothing;
        case r_ative_expr:
        case r_mtive_expr:
            return least >= known::number ? known::number : known::nothing;
        default:
            return known::nothing;
    }
}

known of(const node& part, const type_finder& types) {
    const node* at = &part;
    while (at->type != r_pri_expr && at->single()) at = at->first();
    return at->type == r_pri_expr ? of_primary(*at, types) : of_operators(*at, types);
}

// "cust == uid", where both are numbers or both are texts.
bool is_sure_condition(const node& part, const type_finder& type_of, const type_finder& around) {
    const node* relation = child(part, r_w_rel_expr);
    const node* operand = relation ? child(*relation, r_constant_expr) : nullptr;
    if (!operand || has_literal(*relation, "any") || has_literal(*relation, "all")) return false;
    const node* constant = only(*operand, r_constant);
    const node* name = only(*operand, r_field_name);
    const known mine = of_type(type_of(fot_name(*part.first())));
    return mine != known::nothing && mine == of_type(constant ? eval_constant(*constant).info()
                                                     : name   ? around(fot_name(*name))
                                                              : disk::val_info());
}

// A reg_match has as many rows as its texts, whatever its patterns have.
bool has_one_pattern(const node& reg_match) {
    const node* pattern = nullptr;
    if (const node* list = child(reg_match, r_arg_lst))
        for (const node& part : children(*list))
            if (part.type == r_expr) pattern = only(part, r_constant);
    return pattern;
}

}  // namespace

bool is_random(const node& part) {
    return calls_function(part, "rand") ||
           any_within(part, [](const node& n) { return is_literal(n, "rand"); });
}

bool suits_each(const node& part) {
    return !any_within(part, [](const node& n) {
        return n.type == r_fn_expr &&
               !(function_of(n) && (n.first()->text() != "reg_match" || has_one_pattern(n)));
    });
}

bool never_fails(const node& expr, const type_finder& type_of) {
    return of(*expr.first(), type_of) != known::nothing;
}

bool is_sure_total(const node& expr, const type_finder& type_of) {
    const node* call = only(*expr.first(), r_fn_expr);
    const node* argument = call ? child(*call, r_arg_lst) : nullptr;
    if (!argument || !argument->single()) return false;
    const known values = of(*argument, type_of);
    const xstring_view fn = call->first()->text();
    if (fn == "avg") return values >= known::number;
    const node* name = only(*argument, r_field_name);
    return (fn == "count" || fn == "sum" || fn == "min" || fn == "max") &&
           (values != known::nothing || (name && type_of(fot_name(*name)).is_valid()));
}

type_finder types_in(const disk::tab& table) {
    return [&table](const xstring& name) {
        disk::val_info type;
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

bool never_fails(const node& select, const disk::tab* table, const type_finder& around) {
    return shows_each_row(select, table, around) &&
           !any_within(*child(*select.first(), r_where), [&](const node& n) {
               return n.type == r_where_pri_expr && !child(n, r_where_cond) &&
                      !is_sure_condition(n, types_in(*table), around);
           });
}

}  // namespace vor::db::sql
