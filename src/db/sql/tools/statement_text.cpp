#include "db/sql/statement_text.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "algorithm/str.h"
#include "algorithm/tools/parser_tree.h"
#include "db/comment.h"

namespace vor::db::sql {

namespace cfg_parser = algorithm::cfg_parser;

namespace {

using types = std::initializer_list<u16>;

constexpr types reading = {r_select_one, r_backup, r_rows_of, r_cols_of, r_fields_of, r_show_tabs};
constexpr types writing = {r_insert, r_delete, r_update, r_create, r_truncate,
                           r_import, r_drop,   r_alter,  r_restore};
constexpr types reshaping = {r_group, r_project, r_recompute, r_rename, r_filter};
constexpr types post = {r_group, r_project, r_recompute, r_rename, r_filter, r_order};

bool is_one_of(const types& wanted, const node& n) {
    return std::find(wanted.begin(), wanted.end(), n.type) != wanted.end();
}

const adt::set<u16>& token_types() {
    static const struct set : adt::set<u16> {
        set() {
            for (const u16 type : {r_comment, r_field_name, r_table_name, r_fn_name, r_constant,
                                   r_uint_dec, r_literal})
                insert(type);
        }
    } all;
    return all;
}

template <class Fits>
bool any_on(const node_list& path, Fits fits) {
    return std::any_of(path.begin(), path.end(), [&](const node* n) { return fits(*n); });
}

// Whether a literal on the path consists only of such characters.
bool has_literal_of(const node_list& path, bool (*fits)(char)) {
    return any_on(path, [=](const node& n) {
        return n.type == r_literal && std::all_of(n.start, n.end(), fits);
    });
}

bool in_first_word(const node_list& path, const types& wanted, const char* at) {
    return any_on(path, [&](const node& n) {
        const node* word = &n;
        while (!word->leaf()) word = word->first();
        return is_one_of(wanted, n) && at >= word->start && at < word->end();
    });
}

// The tree's text, rewritten. For each node, write may append something else and return true; if it
// returns false, the node's parts are visited.
template <class Write>
xstring rewritten(const node* tree, Write write) {
    xstring out;
    if (!tree) return out;
    const char* copied = tree->start;
    for (const node* at = tree; at != tree->next();) {
        out.append(copied, u64(at->start - copied));
        const bool done = write(*at, out);
        copied = done ? at->end() : at->start;
        at = done ? at->next() : at->first();
    }
    return out.append(copied, u64(tree->end() - copied));
}

}  // namespace

u32 statement_text::parse_only(const char* text, u64 length, syntax_tree& tree) {
    const node* const root = cfg_parser::eval(sql_grammar(), text, length, tree);
    if (root) return u32(root->length);
    tree.cut(0);
    return u32(cfg_parser::eval_err.pos - text);
}

u32 statement_text::parse_only(const char* text, u64 length, adt::vector<syntax_tree>& trees) {
    u32 covered = 0;
    while (covered < length) {
        syntax_tree tree;
        const u32 end = parse_only(text + covered, length - covered, tree);
        if (!tree.root()) break;
        covered += end;
        trees.push_back(std::move(tree));
    }
    return covered;
}

void statement_text::cout_ast(const node* tree) {
    if (tree) tree->cout(0, nullptr);
}

void statement_text::tokenize(node_list& tokens, const node* tree) {
    if (tree) node::tokenize_util(tree, tokens, token_types());
}

void statement_text::tokenize_with_parent(node_list& tokens, const node* tree,
                                          adt::vector<cfg_parser::ast_offset>& offsets) {
    tokenize(tokens, tree);
    if (tree) offsets = tree->as_offset_tree(tree->start, ~u64{0});
}

xstring statement_text::format(const node* tree, bool no_comments, bool one_line) {
    return rewritten(tree, [=](const node& n, xstring& out) {
        if (n.type == r_constant || n.type == r_string) {
            out.append(n.text());
        } else if (n.type != r_igs) {
            return false;
        } else if (!no_comments && !std::all_of(n.start, n.end(), is_blank)) {
            out.append(n.text());
        } else if (n.length) {
            const bool feed = !one_line && std::find(n.start, n.end(), '\n') != n.end();
            out.append(feed ? "\n" : " ");
        }
        return true;
    });
}

xstring statement_text::replace_ast(const node* tree, u16 type,
                                    const adt::map<xstring_view, xstring>& texts) {
    return rewritten(tree, [&](const node& n, xstring& out) {
        const auto found = n.type == type ? texts.find(n.text()) : nullptr;
        if (found) out.append(found->value.second);
        return found != nullptr;
    });
}

bool statement_text::can_update(const node* tree) {
    return !tree ||
           std::none_of(tree, tree->next(), [](const node& n) { return is_one_of(reshaping, n); });
}

bool statement_text::can_update(const node_list& path) {
    return !any_on(path, [](const node& n) { return is_one_of(reshaping, n); });
}

i64 statement_text::nearest_end_pos(const node* const* tokens, i64 low, i64 high, const char* text,
                                    u64 offset) {
    if (low > high) return -1;
    const auto* const behind = std::partition_point(
        tokens + low, tokens + high + 1, [=](const node* n) { return n->end() < text + offset; });
    return behind == tokens + low ? -1 : behind - tokens - 1;
}

u16 statement_text::type_of_idx(const node_list& tokens, u64 offset, const char* text,
                                node_list& path) {
    const i64 i = node::bsearch_idx(tokens.data, 0, i64(tokens.size) - 1, text, offset);
    if (i < 0) return cfg_parser::no_type;
    return node::type_of_idx(tokens[u64(i)], offset, text, token_types(), path);
}

bool statement_text::has_type(const node_list& path, u16 type) {
    return any_on(path, [=](const node& n) { return n.type == type; });
}

bool statement_text::is_keyword(const node_list& path, u64, const char*) {
    return has_literal_of(path, algorithm::str::is_printable);
}

bool statement_text::is_operator(char c) {
    return c && std::strchr("!%&()*+-/<=>^|~", c);
}

bool statement_text::is_operator(const node_list& path, u64, const char*) {
    return has_literal_of(path, is_operator);
}

bool statement_text::is_rkw(const node_list& path, u64 offset, const char* text) {
    return in_first_word(path, reading, text + offset);
}

bool statement_text::is_wkw(const node_list& path, u64 offset, const char* text) {
    return in_first_word(path, writing, text + offset);
}

bool statement_text::is_postkw(const node_list& path, u64 offset, const char* text) {
    return in_first_word(path, post, text + offset);
}

}  // namespace vor::db::sql
