// Rules of the SQL grammar as node types of its syntax trees: r_select is the type of a `select`
// node, and so on. The list follows the rules of the grammar text (db/sql/grammar.cpp) one by one.
//
// A statement's tree is sql[igs, ddl | dml | dcl, igs]; the group's first child is the statement.
// Literals (keywords, signs, operators) are leaves of type r_literal; blanks and comments between
// the parts are igs nodes, which every walk over children meets.

#pragma once

#include "algorithm/parser.h"

namespace vor::db::sql {

// clang-format off
#define VOR_SQL_RULES(X)                                                                           \
    X(syntax) X(constant) X(integer) X(int_sfx) X(uint_bin) X(uint_hex) X(uint_dec) X(float)       \
    X(string) X(raw_string) X(s_char) X(fraction) X(exponent) X(end_line) X(character) X(c_char)   \
    X(esc_char) X(esc_bin) X(esc_ctrl) X(esc_hex) X(hex_digit) X(esc_uni) X(digit) X(bool)         \
    X(expr) X(pri_expr) X(unary_expr) X(unary_op) X(mtive_expr) X(ative_expr) X(shift_expr)        \
    X(rlt_expr) X(eqt_expr) X(bit_and_expr) X(bit_xor_expr) X(bit_or_expr) X(lgc_and_expr)         \
    X(lgc_or_expr) X(fn_expr) X(fn_name) X(arg_lst) X(exprs) X(sql) X(ddl) X(dataset_post)         \
    X(select_one) X(into_expr) X(expand_h) X(expand_v) X(select) X(insert) X(delete) X(update)     \
    X(dml) X(create) X(field_opt) X(dt_int) X(dt_str) X(dt_date) X(dt_time) X(dt_datetime)         \
    X(dt_flt) X(data_type_opt) X(alter) X(drop) X(dcl) X(where) X(field) X(field_name)             \
    X(table_name) X(user_name) X(bare_string) X(bare_char) X(comment) X(singleline_comment)        \
    X(multiline_comment) X(igs) X(sp) X(whitespace) X(where_cond) X(where_pri_expr)                \
    X(where_and_expr) X(where_or_expr) X(field_or_table_string) X(w_range_expr) X(w_miax_expr)     \
    X(w_btw_expr) X(w_rel_expr) X(w_in_expr) X(rows_of) X(cols_of) X(save) X(load) X(exec)         \
    X(fields_of) X(show_tabs) X(f_char) X(order) X(filter) X(line_inter_expr) X(line_adj_expr)     \
    X(line_inner_expr) X(line_range_expr) X(exists_expr) X(group) X(recompute) X(project)          \
    X(rename) X(agn_expr) X(truncate) X(constant_expr) X(all_expr) X(export) X(import)             \
    X(atom_exec) X(atom_ddl) X(backup) X(restore) X(esc_2hex) X(load_csv) X(longer_word)
// clang-format on

enum rule : u16 {
    r_literal = algorithm::cfg_parser::ast_str,  // the rules follow directly
#define VOR_SQL_RULE(name) r_##name,
    VOR_SQL_RULES(VOR_SQL_RULE)
#undef VOR_SQL_RULE
};
static_assert(r_syntax == algorithm::cfg_parser::ast_cnt);

// The compiled grammar, made on first use and shared by all threads:
//
//   cfg_parser::syntax_tree tree;
//   const cfg_parser::ast_v2* root = cfg_parser::eval(sql_grammar(), text, length, tree);
const algorithm::cfg_parser::cst& sql_grammar();

}  // namespace vor::db::sql
