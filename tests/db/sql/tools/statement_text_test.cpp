#include "db/sql/statement_text.h"

#include <gtest/gtest.h>

#include "algorithm/tools/parser_tree.h"
#include "db/sql/sql.h"

namespace vor::db::sql {
namespace {

std::string str(const xstring_view& s) {
    return std::string(s.data, s.length);
}

TEST(statement_text, parses_as_far_as_statements_go) {
    const struct {
        const char* text;
        u64 trees;
        u32 end;
    } cases[] = {
        {"", 0, 0},
        {"drop table t; select 1", 2, 22},
        {"drop table t;  selec 1", 1, 15},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        adt::vector<algorithm::cfg_parser::syntax_tree> trees;
        EXPECT_EQ(sql::parse_only(c.text, strlen(c.text), trees), c.end);
        EXPECT_EQ(trees.size, c.trees);
    }
    algorithm::cfg_parser::syntax_tree tree;
    EXPECT_EQ(sql::parse_only("drop tabel t", 12, tree), 5u);
    EXPECT_FALSE(tree.root());
}

TEST(statement_text, format) {
    const struct {
        const char* text;
        bool no_comments, one_line;
        const char* formatted;
    } cases[] = {
        {"select  a\n\t from t ;", false, false, "select a\nfrom t ;"},
        {"select  a\n\t from t ;", false, true, "select a from t ;"},
        {"select a /* all */ from t", false, true, "select a /* all */ from t"},
        {"select a, /* all */ b from t", true, true, "select a, b from t"},
        {"select a /* all */from t", true, true, "select a from t"},
        {"save t  path = \"a  b.sql\"", true, true, "save t path = \"a  b.sql\""},
        {"select  \"a  b\"  \"c\"", true, true, "select \"a  b\"  \"c\""},
        {"selec", true, true, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        algorithm::cfg_parser::syntax_tree tree;
        sql::parse_only(c.text, strlen(c.text), tree);
        EXPECT_EQ(str(sql::format(tree.root(), c.no_comments, c.one_line)), c.formatted);
    }
}

TEST(statement_text, replace_ast_looks_into_what_it_keeps) {
    const std::string text = "select a + b from a where a == 1";
    algorithm::cfg_parser::syntax_tree tree;
    sql::parse_only(text.data(), text.size(), tree);
    adt::map<xstring_view, xstring> texts;
    texts.insert("a", "[a b]");
    texts.insert("1", "2");
    EXPECT_EQ(str(sql::replace_ast(tree.root(), r_field_name, texts)),
              "select [a b] + b from a where [a b] == 1");
    texts.insert("a + b", "c");
    EXPECT_EQ(str(sql::replace_ast(tree.root(), r_expr, texts)), "select c from a where a == 1");
}

TEST(statement_text, can_update) {
    const struct {
        const char* text;
        bool can;
    } cases[] = {
        {"select a from t where a == 1 order by a asc", true},
        {"select a from t group count(a) by a", false},
        {"select a from t first 1", false},
    };
    for (const auto& c : cases) {
        algorithm::cfg_parser::syntax_tree tree;
        sql::parse_only(c.text, strlen(c.text), tree);
        EXPECT_EQ(sql::can_update(tree.root()), c.can) << c.text;
    }
}

TEST(statement_text, tells_what_lies_at_an_offset) {
    const std::string text = "select abs(n) + 15 from t /* x */ order by n asc";
    algorithm::cfg_parser::syntax_tree tree;
    sql::parse_only(text.data(), text.size(), tree);
    node_list tokens, whole;
    sql::tokenize(tokens, tree.root());
    whole.push_back(tree.root());

    constexpr u16 none = algorithm::cfg_parser::no_type;
    const struct {
        const char* at;
        u16 type;
        bool operator_, reading, post;
    } cases[] = {
        {"select", r_literal, false, true, false}, {" abs", none, false, false, false},
        {"abs", r_fn_name, false, false, false},   {"(n)", r_literal, true, false, false},
        {"n)", r_field_name, false, false, false}, {"+", r_literal, true, false, false},
        {"15", r_uint_dec, false, false, false},   {"t /", r_table_name, false, false, false},
        {"x *", r_comment, false, false, false},   {"der by", r_literal, false, false, true},
        {"by", r_literal, false, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.at);
        const u64 offset = text.find(c.at);
        node_list path, from_root;
        EXPECT_EQ(sql::type_of_idx(tokens, offset, text.data(), path), c.type);
        EXPECT_EQ(sql::is_keyword(path, offset, text.data()), c.type == r_literal);
        EXPECT_EQ(sql::is_operator(path, offset, text.data()), c.operator_);
        EXPECT_EQ(sql::is_constant(path, offset, text.data()), c.type == r_uint_dec);
        EXPECT_EQ(sql::type_of_idx(whole, offset, text.data(), from_root), c.type);
        EXPECT_EQ(sql::is_rkw(from_root, offset, text.data()), c.reading);
        EXPECT_EQ(sql::is_postkw(from_root, offset, text.data()), c.post);
    }
    node_list path;
    EXPECT_EQ(sql::type_of_idx(tokens, text.size(), text.data(), path), none);
    EXPECT_EQ(sql::nearest_end_pos(tokens.data, 0, i64(tokens.size) - 1, text.data(), 6), -1);
    EXPECT_EQ(sql::nearest_end_pos(tokens.data, 0, i64(tokens.size) - 1, text.data(), 7), 0);
}

}  // namespace
}  // namespace vor::db::sql
