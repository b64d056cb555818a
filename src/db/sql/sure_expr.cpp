#include "db/sql/sure_expr.h"

#include <algorithm>

#include "db/sql/literals.h"

namespace vor::db::sql {

namespace {

// What is known of a part's values. Operators take all numbers, except for those on bits, and
// logic takes what comparisons give.
enum class known : u8 { nothing, text, number, verdict };

known of_type(disk::val_info type) {
    return type.is_numeric() ? known::number : type.is_string() ? known::text : known::nothing;
}

known of(const node& part, const disk::tab& table);

// Functions that take any texts.
constexpr struct {
    xstring_view name;
    u64 texts;
    known result;
} of_texts[] = {
    {"contain", 2, known::verdict},   {"starts", 2, known::verdict},
    {"ends", 2, known::verdict},      {"length", 1, known::number},
    {"find_first", 2, known::number}, {"find_last", 2, known::number},
    {"lcase", 1, known::text},        {"ucase", 1, known::text},
    {"trim", 1, known::text},         {"reg_match", 2, known::number},
};

known of_call(const node& call, const disk::tab& table) {
    u64 texts = 0;
    if (const node* arguments = child(call, r_arg_lst)) {
        for (const node& part : children(*arguments)) {
            if (part.type != r_expr) continue;
            if (of(part, table) != known::text) return known::nothing;
            ++texts;
        }
    }
    for (const auto& fn : of_texts)
        if (call.first()->text() == fn.name && texts == fn.texts) return fn.result;
    return known::nothing;
}

known of_primary(const node& primary, const disk::tab& table) {
    const node& part = primary.single() ? *primary.first() : *child(primary, r_expr);
    if (part.type == r_constant) return of_type(eval_constant(part).info());
    if (part.type == r_expr) return of(part, table);
    if (part.type == r_fn_expr) return of_call(part, table);
    disk::val_info type;
    return part.type == r_field && table.vi_of(fot_name(part), type) ? of_type(type)
                                                                     : known::nothing;
}

known of_operators(const node& level, const disk::tab& table) {
    known least = known::verdict, most = known::nothing;
    for (const node& part : children(level)) {
        if (part.type == r_igs || part.type == r_literal) continue;
        const known operand = of(part, table);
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

known of(const node& part, const disk::tab& table) {
    const node* at = &part;
    while (at->type != r_pri_expr && at->single()) at = at->first();
    return at->type == r_pri_expr ? of_primary(*at, table) : of_operators(*at, table);
}

}  // namespace

bool never_fails(const node& expr, const disk::tab& table) {
    return of(*expr.first(), table) != known::nothing;
}

}  // namespace vor::db::sql
