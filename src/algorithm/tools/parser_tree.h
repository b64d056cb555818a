// Tools for syntax trees (algorithm/parser.h): find nodes by type or by position in the text, print
// a tree, copy it to a form that needs neither text nor tree. The members of ast_v2 among them:
//
//   cout             prints a line for each node, indented by two blanks a level; null names: types
//                    as numbers
//   tokenize_util    appends the top-most nodes of the types, in text order
//   bsearch_idx      index of the node that covers a byte, -1 without one; nodes[low .. high], both
//                    inclusive, are in text order
//   type_of_idx      descends from the node to a byte, appends the nodes on the way to path and
//                    returns the type of the innermost one whose type is in types, or no_type
//   as_offset_tree   copies the tree; parent becomes the parent of the root

#pragma once

#include <algorithm>

#include "algorithm/parser.h"
#include "algorithm/str.h"

namespace vor::algorithm::cfg_parser {

inline constexpr u16 no_type = 0xffff;

// A node without pointers. Parents come before their children, in one vector.
struct ast_offset {
    u64 start = 0;  // in the text
    u64 length = 0;
    u64 parent = 0;  // index
    u16 type = 0;
};

using str::is_digit;
using str::is_hex_digit;
constexpr bool is_bin_digit(char c) {
    return c == '0' || c == '1';
}

// The first node of a type in [from, end), or end.
inline const ast_v2* find_identifier(u16 type, const ast_v2* from, const ast_v2* end) {
    return std::find_if(from, end, [=](const ast_v2& node) { return node.type == type; });
}

inline bool exists_identifier(u16 type, const ast_v2* tree) {
    return find_identifier(type, tree, tree->next()) != tree->next();
}

// Appends all nodes of a type, nested ones too, in text order.
template <class Out>
void extract_identifier(u16 type, const ast_v2* tree, Out& out) {
    const ast_v2* const end = tree->next();
    for (auto* at = tree; (at = find_identifier(type, at, end)) != end; ++at) out.push_back(at);
}

// Appends the first one below the root.
template <class Out>
void extract_identifier_first(u16 type, const ast_v2* tree, Out& out) {
    const ast_v2* const found = find_identifier(type, tree->first(), tree->next());
    if (found != tree->next()) out.push_back(found);
}

}  // namespace vor::algorithm::cfg_parser
