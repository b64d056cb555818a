// Walking syntax trees (db/sql/rules.h says what they contain).

#pragma once

#include "db/sql/rules.h"

namespace vor::db::sql {

using node = algorithm::cfg_parser::ast_v2;
using algorithm::cfg_parser::child;
using algorithm::cfg_parser::children;

// The next part of a type after this one. The grammar must guarantee that there is one.
inline const node& next(const node& part, rule type) {
    const node* at = part.next();
    while (at->type != type) at = at->next();
    return *at;
}

// The node of a type that makes up a whole part, reached through nodes with a single child; null
// when the part has more to it.
inline const node* only(const node& part, rule type) {
    const node* at = &part;
    while (at->type != type && at->single()) at = at->first();
    return at->type == type ? at : nullptr;
}

// Whether is_such holds for a part or for any node within it.
template <class Test>
bool any_within(const node& part, const Test& is_such) {
    if (is_such(part)) return true;
    for (const node& inner : children(part))
        if (any_within(inner, is_such)) return true;
    return false;
}

// Whether a select shows just what its where finds: no steps follow it.
inline bool is_plain(const node& select) {
    return select.single() && !child(*select.first(), r_dataset_post);
}

// The group of a whole tree: the statement and an optional ";".
inline const node& group_of(const node& tree) {
    return *tree.first()->next();
}
inline const node& statement_in(const node& tree) {
    return *group_of(tree).first();
}

// False for expressions: they name no table, and a large insert has many.
inline bool may_name_tables(const node& part) {
    return !part.leaf() && part.type != r_constant_expr && part.type != r_expr &&
           part.type != r_igs;
}

// A keyword, sign or operator.
inline bool is_literal(const node& part, const char* text) {
    return part.type == r_literal && part.text() == text;
}

inline bool has_literal(const node& parent, const char* text) {
    for (const node& part : children(parent))
        if (is_literal(part, text)) return true;
    return false;
}

}  // namespace vor::db::sql
