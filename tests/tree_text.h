// A syntax tree as one line: rule[children], rule'text' for a leaf, rule[] for an empty one, 'text'
// for a literal. An igs rule with nothing but blanks is written as ~ and their number.

#pragma once

#include <string>

#include "algorithm/parser.h"

inline std::string tree_text(const vor::algorithm::cfg_parser::cst& grammar,
                             const vor::algorithm::cfg_parser::ast_v2* node) {
    if (!node) return "none";
    const std::string text(node->start, node->length);
    if (node->type == vor::algorithm::cfg_parser::ast_str) return "'" + text + "'";

    const auto rule = grammar.rule_name(node->type);
    const std::string name(rule.data, rule.length);
    if (node->leaf() && name == "igs") return "~" + std::to_string(text.size());
    if (node->leaf()) return name + (text.empty() ? "[]" : "'" + text + "'");

    std::string children;
    for (auto* c = node->first(); c != node->next(); c = c->next()) {
        children += (children.empty() ? "" : " ") + tree_text(grammar, c);
    }
    return name + "[" + children + "]";
}
