// Walking syntax trees (db/sql/rules.h says what stands in them).

#pragma once

#include "db/sql/rules.h"

namespace vor::db::sql {

using node = algorithm::cfg_parser::ast_v2;

// for (const node& part : children(statement)) ...
struct children {
    struct iterator {
        const node* at;
        const node& operator*() const { return *at; }
        iterator& operator++() {
            at = at->next();
            return *this;
        }
        bool operator!=(const iterator& other) const { return at != other.at; }
    };

    explicit children(const node& parent) : parent(parent) {}
    iterator begin() const { return {parent.first()}; }
    iterator end() const { return {parent.next()}; }

    const node& parent;
};

// The first child of a type; null when there is none.
inline const node* child(const node& parent, rule type) {
    for (const node& part : children(parent))
        if (part.type == type) return &part;
    return nullptr;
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
