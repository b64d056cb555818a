#include "db/sql/tools/literals.h"

#include <gtest/gtest.h>

#include <string>

namespace vor::db::sql {
namespace {

namespace cfg_parser = algorithm::cfg_parser;
using disk::column_type;

// The first node of a type in a statement.
struct parsed {
    explicit parsed(const std::string& statement) : text(statement) {
        root = cfg_parser::eval(sql_grammar(), text.data(), text.size(), tree);
    }
    const node& first(rule type) const {
        const node* at = root;
        while (at->type != type) ++at;
        return *at;
    }

    const std::string text;
    cfg_parser::syntax_tree tree;
    const node* root;
};

std::string shown(const disk::val& v) {
    const xstring text = disk::val::as_str(v);
    return v.is_null() ? "NULL" : std::string(text.data, text.length);
}

TEST(literal_tools, integers_of_a_type) {
    const struct {
        const char* sign;
        const char* number;
        disk::val_info type;
        const char* value;
    } cases[] = {
        {"", "255u1", column_type<u8>::info, "255"},
        {"", "300u1", column_type<u16>::info, "300"},  // the suffix is ignored
        {"", "300", column_type<u8>::info, "NULL"},
        {"", "18446744073709551616", column_type<u64>::info, "NULL"},
        {"+", "0x7f", column_type<i8>::info, "127"},
        {"-", "0b101", column_type<i16>::info, "-5"},
        {"-", "9223372036854775808", column_type<i64>::info, "-9223372036854775808"},
        {"-", "9223372036854775809", column_type<i64>::info, "NULL"},
        {"-", "1", column_type<u64>::info, "int field unsigned not match\nNULL"},
        {"", "1", column_type<double>::info, "int field not match\nNULL"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.sign) + c.number);
        // In a statement, a sign is an operator in front of the number.
        const parsed select("select " + std::string(c.number));
        const node& number = *select.first(r_integer).first();
        cfg_parser::syntax_tree tree;
        const u64 integer = tree.add(r_integer, number.start, number.end());
        if (*c.sign) tree.add(r_literal, c.sign, c.sign + 1);
        tree.add(number.type, number.start, number.end());
        tree.close(integer, number.end());
        testing::internal::CaptureStdout();
        const disk::val value = eval_int(*tree.root(), c.type);
        EXPECT_EQ(testing::internal::GetCapturedStdout() + shown(value), c.value);
        EXPECT_TRUE(value.is_null() || value.info() == c.type);
    }
}

TEST(literal_tools, names_and_truth) {
    const parsed select("select [a\\x5db], true from [my t] where b in (select c from u)");
    EXPECT_EQ(eval_fod_str(select.first(r_field_or_table_string)), "a]b");
    EXPECT_EQ(eval_fod_str(select.first(r_bool)), "");
    EXPECT_TRUE(eval_bool(select.first(r_bool)));
    EXPECT_FALSE(eval_bool(parsed("select false").first(r_bool)));

    ASSERT_TRUE(tab_name(*select.root));
    EXPECT_EQ(fot_name(*tab_name(*select.root)), "my t");
    EXPECT_EQ(fot_name(*tab_name(select.first(r_where))), "u");
    EXPECT_FALSE(tab_name(select.first(r_exprs)));
}

TEST(literal_tools, names_of_an_enclosing_row) {
    dataset row;
    row.resize(1, 2);
    row.names.push_back("a");
    row.names.push_back("[b c]");
    const row_scope outer{row, 0};
    const row_scope inner{row, 0, true, &outer};
    EXPECT_TRUE(is_valid_field("b c", &outer));
    EXPECT_FALSE(is_valid_field("_a", &outer));
    EXPECT_TRUE(is_valid_field("_a", &inner));
    EXPECT_TRUE(is_valid_field("a", &inner));
    EXPECT_FALSE(is_valid_field("c", &inner));
    EXPECT_FALSE(is_valid_field("a", nullptr));
}

}  // namespace
}  // namespace vor::db::sql
