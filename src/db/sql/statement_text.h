// Inspects statement text without running it, for editors that highlight, complete or reformat it.
// The programs here don't need it; it is defined in db/sql/tools/statement_text.cpp.
//
//   syntax_tree tree;
//   u32 end = sql::parse_only(text, length, tree);       // tree.root(): null without a statement
//   node_list tokens, path;
//   sql::tokenize(tokens, tree.root());
//   u16 type = sql::type_of_idx(tokens, offset, text, path);
//
// A token is a topmost comment, name, constant or literal; blanks aren't tokens. For is_rkw, is_wkw
// and is_postkw, give type_of_idx whole trees as tokens: the path then begins at the statement.

#pragma once

#include "adt/map.h"
#include "adt/vector.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

using adt::string::xstring;
using adt::string::xstring_view;
using node_list = adt::vector<const node*>;

struct statement_text {
    using syntax_tree = algorithm::cfg_parser::syntax_tree;

    // Returns the offset where the tree ends or, without a tree, the farthest that failed to match.
    static u32 parse_only(const char* text, u64 length, syntax_tree& tree);
    // Parses statement after statement until one fails. Returns how many bytes the trees cover.
    static u32 parse_only(const char* text, u64 length, adt::vector<syntax_tree>& trees);

    // Everything below accepts null for a missing tree.
    static void cout_ast(const node* tree);
    static void tokenize(node_list& tokens, const node* tree);
    static void tokenize_with_parent(node_list& tokens, const node* tree,
                                     adt::vector<algorithm::cfg_parser::ast_offset>& offsets);

    // The tree's text with each gap reduced to a blank, or to a line feed if it contained one and
    // one_line isn't set. Gaps with comments are kept, unless no_comments is set.
    static xstring format(const node* tree, bool no_comments, bool one_line);
    // The tree's text with nodes of one type replaced: texts maps their old text to the new one.
    static xstring replace_ast(const node* tree, u16 type,
                               const adt::map<xstring_view, xstring>& texts);

    // False when the rows of a select don't correspond one to one to table rows.
    static bool can_update(const node* tree);
    static bool can_update(const node_list& path);

    // Index of the last of tokens[low .. high] that ends before the offset, or -1.
    static i64 nearest_end_pos(const node* const* tokens, i64 low, i64 high, const char* text,
                               u64 offset);
    // The type of the token at the offset; all ones when there is none. Adds the nodes down to it,
    // from the one in tokens on, to path.
    static u16 type_of_idx(const node_list& tokens, u64 offset, const char* text, node_list& path);

    // Classify a node type, a character, or the text at the offset whose path type_of_idx found.
    static u16 keyword_type() { return r_literal; }
    static bool is_keyword(u16 node_type) { return node_type == r_literal; }
    static bool is_keyword(const node_list& path, u64 offset, const char* text);
    static bool is_operator(char c);
    static bool is_operator(const node_list& path, u64 offset, const char* text);
    // The first word of a part that reads, of one that writes, and of a step after a select.
    static bool is_rkw(const node_list& path, u64 offset, const char* text);
    static bool is_wkw(const node_list& path, u64 offset, const char* text);
    static bool is_postkw(const node_list& path, u64 offset, const char* text);

#define VOR_IS(name, type)                                           \
    static bool is_##name(u16 node_type) {                           \
        return node_type == type;                                    \
    }                                                                \
    static bool is_##name(const node_list& path, u64, const char*) { \
        return has_type(path, type);                                 \
    }
    VOR_IS(comment, r_comment)
    VOR_IS(table, r_table_name)
    VOR_IS(field, r_field_name)
    VOR_IS(func, r_fn_name)
    VOR_IS(constant, r_constant)
#undef VOR_IS

private:
    static bool has_type(const node_list& path, u16 type);
};

}  // namespace vor::db::sql
