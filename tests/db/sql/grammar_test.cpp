#include <gtest/gtest.h>

#include "db/sql/rules.h"
#include "db/sql/syntax_error.h"
#include "tree_text.h"

namespace vor::db::sql {
namespace {

using namespace algorithm::cfg_parser;

TEST(sql_grammar, rule_names_follow_the_grammar) {
    const char* names[] = {
#define VOR_SQL_RULE(name) #name,
        VOR_SQL_RULES(VOR_SQL_RULE)
#undef VOR_SQL_RULE
    };
    ASSERT_EQ(std::size(names), sql_grammar().rules());
    for (u16 i = 0; i < std::size(names); ++i) {
        EXPECT_EQ(sql_grammar().rule_name(i + ast_cnt), adt::string::xstring_view(names[i]));
    }
    EXPECT_EQ(r_select, 51);
    EXPECT_EQ(r_load_csv, 121);
}

constexpr i64 whole = -2, nothing = -1;

struct parsed {
    i64 length;
    i64 farthest;
};

parsed parse(const std::string& text) {
    syntax_tree tree;
    const ast_v2* root = eval(sql_grammar(), text.data(), text.size(), tree);
    return {root ? i64(root->length) : nothing, eval_err.pos - text.data()};
}

// How much of a text is a statement, and where the error is.
TEST(sql_grammar, statements) {
    const struct {
        const char* text;
        i64 length;
        i64 farthest;
    } cases[] = {
        {"select 1", whole, 8},
        {" \t\n\v\fselect1 // end", whole, 0},
        {"select 1; select 2", 10, 10},
        {"select 1\r", 8, 8},
        {"SELECT 1", nothing, 0},
        {"xyz", nothing, 0},
        {"", nothing, 0},
        {" # nothing", nothing, 10},
        // comments
        {"select /* a /* b */ c */ 1", whole, 0},
        {"select 1 /* item #1 */", whole, 0},
        {"select 1 /* see http://x */, 2", whole, 0},
        {"select /* open", nothing, 14},
        // literals
        {"select '\\n', 'a', '\\'', '\xc3\xa9', \"a\\\"\\x41\\u00e9\" /* and */ \"b\" "
         "@\"x(\")\")x\"",
         whole, 0},
        {"select \"a\\.b\"", nothing, 10},
        {"select \"\xe4\xb8\"", whole, 0},  // a truncated character
        {"select @\"x(abc)y\"", nothing, 10},
        {"select @\"abc\"", nothing, 9},
        {"select 0b101, 0x1Fu2, 007, 1., 1e5, 1.5e-3f, 2e3d", whole, 0},
        {"select 0X1F", 8, 8},
        {"select .5", nothing, 7},
        // names and functions
        {"select trueval from t", whole, 22},
        {"select [trueval], [a\\x5db] from [my table]", whole, 0},
        {"select log10(x), max (x), maxval, e, pix from t", whole, 0},
        {"select MAX(x)", 10, 10},
        // conditions: if one doesn't parse, the statement ends before it
        {"delete from t where 1 < a <= 5 && (b in (1, 2) || c not in (select d from u))", whole, 0},
        {"delete from t where a < any (1, 2.5) || (select b from u) any < c < 3 || a max 3", whole,
         0},
        {"delete from t where first 3 || last || nth 2 || range 1 5", whole, 0},
        {"delete from t where a = 1;", 14, 22},
        {"delete from t where 1 < a;", 14, 25},
        {"update t set a = 0 wher id == 7;", 19, 19},
        // the rest of the statements
        {"select a as b into u from t where a == 1 order by a, b desc group max(a) by b"
         " project except c recompute a += 1, b >>= 2 rename a b all_each on distinct adj on a > _a"
         " first 3 not exists (select d from u)"
         " join (select b from u on b == c) first 3 union (select e from v)"
         " export as csvs split by \";\" path +=\"f\"",
         whole, 0},
        {"select * from t", whole, 0},
        {"insert into t (a, b) values (1, \"x\"), (2, -3u4) (3, 4);", whole, 0},
        {"insert into t (a) select b from u", whole, 0},
        {"atom_exec insert into t (a) values (1); update t set a = 1 delete from t commit", whole,
         0},
        {"create table t (a i32(), b u(true, false), c string08(true), d datetime(), e float())",
         whole, 0},
        {"alter table t modify a i64(); ", whole, 0},
        {"load t from big_csvs split by \",\" path = \"f\"", whole, 0},
        {"save t as sql path +=\"f\"", whole, 0},
        {"backup path = \"f\"", whole, 0},
        {"grant select on t to u", whole, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const parsed p = parse(c.text);
        EXPECT_EQ(p.length, c.length == whole ? i64(std::string(c.text).size()) : c.length);
        if (c.length != whole) {
            EXPECT_EQ(p.farthest, c.farthest);
        }
    }
}

// All levels of an expression around its primary.
std::string op(const std::string& x) {
    return "shift_expr[ative_expr[mtive_expr[unary_expr[pri_expr[" + x + "]]]]]";
}
std::string ex(const std::string& x) {
    return "expr[lgc_or_expr[lgc_and_expr[bit_or_expr[bit_xor_expr[bit_and_expr[eqt_expr[rlt_"
           "expr[" +
           op(x) + "]]]]]]]]";
}

TEST(sql_grammar, trees) {
    const std::string one = op("constant[integer[uint_dec'1']]");
    const struct {
        const char* text;
        std::string tree;
    } cases[] = {
        {"select a from t", "sql[~0 ddl[select[select_one['select' ~1 exprs[" +
                                ex("field[field_name[bare_string'a']]") +
                                "] ~1 'from' ~1 table_name[bare_string't'] ~0 where[]]]] ~0]"},
        {"delete from t where id == 1;",
         "sql[~0 ddl[delete['delete' ~1 'from' ~1 table_name[bare_string't'] ~1 where['where' ~1 "
         "where_cond[where_or_expr[where_and_expr[where_pri_expr[field_name[bare_string'id'] ~1 "
         "w_rel_expr['==' ~1 constant_expr[" +
             one + "]]]]]]]] ~0 ';'] ~0]"},
        {"insert into t (a) values (-5u4)",
         "sql[~0 ddl[insert['insert' ~1 'into' ~1 table_name[bare_string't'] ~1 '(' ~0 "
         "field_name[bare_string'a'] ~0 ')' ~1 'values' ~1 ~0 '(' ~0 constant_expr[shift_expr["
         "ative_expr[mtive_expr[unary_expr[unary_op['-'] ~0 unary_expr[pri_expr[constant[integer["
         "uint_dec'5' int_sfx['u' '4']]]]]]]]]] ~0 ')']] ~0]"},
        {"select \"a\\n\" @\"(b)\", load /* c */",
         "sql[~0 ddl[select[select_one['select' ~1 exprs[" +
             ex("constant[string['\"' '\\' esc_char'n' '\"' ~1 '@' raw_string'\"(b)\"']]") +
             " ~0 ',' ~1 " + ex("field[field_name[bare_string'load']]") +
             "]]]] igs[comment'/* c */']]"},
    };
    syntax_tree tree;
    for (const auto& c : cases) {
        const std::string text = c.text;
        EXPECT_EQ(tree_text(sql_grammar(), eval(sql_grammar(), text.data(), text.size(), tree)),
                  c.tree);
    }
}

std::string times(int n, const char* unit) {
    std::string all;
    while (n-- > 0) all += unit;
    return all;
}

TEST(sql_grammar, an_insert_takes_any_number_of_rows) {
    const std::string text = "insert into t (a) values " + times(100000, "(1),") + "(2)";
    EXPECT_EQ(parse(text).length, i64(text.size()));
}

// None of them may take long or overflow the stack.
TEST(sql_grammar, hostile_texts) {
    EXPECT_EQ(parse(times(100000, "/* ")).length, nothing);
    EXPECT_EQ(parse("select " + times(1000000, "(")).length, nothing);
    EXPECT_EQ(eval_err.code, err_info::too_deep);
    EXPECT_TRUE(explain_syntax("", "") == ": parentheses are nested too deeply");
    EXPECT_EQ(parse("select " + times(1000000, "-") + "1").length, nothing);
    EXPECT_EQ(parse("delete from t where " + times(1000000, "(")).length, nothing);
    EXPECT_EQ(parse("select @\"" + times(200000, ")") + "(" + times(200000, ")")).length, nothing);

    const std::string deepest[] = {
        "select " + times(300, "(") + "1" + times(300, ")"),
        "select " + times(3900, "-") + "1",
        "delete from t where " + times(440, "a in (select a from t where ") + "a == 1" +
            times(440, ")"),
    };
    for (const std::string& text : deepest) EXPECT_EQ(parse(text).length, i64(text.size()));
}

}  // namespace
}  // namespace vor::db::sql
