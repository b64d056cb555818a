#include "db/sql/syntax_error.h"

#include <algorithm>
#include <cstring>

#include "algorithm/code_point.h"
#include "algorithm/str.h"
#include "db/fn.h"
#include "db/sql/rules.h"

namespace vor::db::sql {

using adt::string::xstring;
using adt::string::xstring_view;
using algorithm::cfg_parser::err_info;
using algorithm::cfg_parser::eval_err;
using algorithm::cfg_parser::expectation;

namespace {

constexpr u64 most_expected = 12;
constexpr u64 longest_quote = 24;

// What messages call the rules. An empty word: not worth mentioning.
constexpr struct {
    rule type;
    xstring_view word;
} words[] = {
    {r_ddl, "select, insert, update, delete"},
    {r_dml, "another statement"},
    {r_dcl, ""},
    {r_int_sfx, ""},
    {r_fraction, ""},
    {r_table_name, "a table's name"},
    {r_field_name, "a column's name"},
    {r_field, "a column's name"},
    {r_field_opt, "a column's name"},
    {r_agn_expr, "a column's name"},
    {r_user_name, "a user's name"},
    {r_expr, "an expression"},
    {r_unary_expr, "an expression"},
    {r_shift_expr, "an expression"},
    {r_constant_expr, "a value"},
    {r_constant, "a value"},
    {r_string, "a text in double quotes"},
    {r_uint_dec, "a number"},
    {r_bool, "true or false"},
    {r_data_type_opt, "a type such as i32() or string16()"},
    {r_where_cond, "a condition"},
    {r_where_pri_expr, "a condition"},
    {r_filter, "first, last, inner or another filter"},
};

const xstring_view* word_of(u16 type) {
    for (const auto& row : words)
        if (row.type == type) return &row.word;
    return nullptr;
}

bool is_word(char c) {
    return algorithm::str::is_alphet(c) || algorithm::str::is_digit(c) || c == '_';
}

// The word at a position, or the signs up to the next blank or word.
xstring_view standing_at(const char* at, const char* end) {
    const bool word = at != end && is_word(*at);
    const char* to =
        std::find_if(at, end, [=](char c) { return u8(c) <= ' ' || is_word(c) != word; });
    return algorithm::beginning({at, u64(to - at)}, longest_quote);
}

constexpr xstring_view exists_hint =
    "exists is not part of the where: write from t exists (...) or from t where a > 5 exists (...)";

// What users of other SQL dialects write, and what to write here instead.
constexpr struct {
    xstring_view found, expected, hint;
    xstring_view behind = "";  // only after this word
} habits[] = {
    {"=", "==", "equality is =="},
    {"and", "&&", "and is &&"},
    {"or", "||", "or is ||"},
    {"limit", "order", "write first 10 instead of limit 10"},
    {"limit", "group", "write first 10 instead of limit 10"},
    {"*)", "an expression", "rows are counted by count(1)"},
    {",", "by", "a group computes only one column; for two, join two groups"},
    {",", "order",
     "write order by a, b asc; for b desc, order by b asc order by a asc (the last asc reverses b)",
     "asc"},
    {",", "order", "write order by a, b desc; for b asc, order by b asc order by a desc", "desc"},
    {"like", "==", "write from t inner on contain(a, \"b\") instead of where a like \"%b%\""},
    {"between", "==", "write 1 <= a <= 5 instead of a between 1 and 5"},
    {"is", "==", "no column takes NULL"},
    {"having", "order", "write inner on instead of having"},
    {"where", "order", "where can only come right after the table; here, write inner on"},
    {"join", "on", "leave out inner: join (select * from u on id == uid)", "inner"},
    {"values", "(", "an insert names its columns: insert into t (a, b) values (1, 2)"},
    {"exists", "==", exists_hint},
    // Whatever was found after these words. Most were read as a column's name.
    {"", "==", exists_hint, "exists"},
    {"", "==", "not can only come before in and exists: write the opposite comparison, such as !=",
     "not"},
    {"", "(", "join needs a select: join (select * from u on id == uid)", "join"},
    {"", "by", "the total goes before by: select * from t group sum(a) as b by c", "by"},
    {"", "from", "distinct goes at the end: select a from t all_each on distinct", "distinct"},
    {"", "from", "something is missing before from, which was read as a column's name", "from"},
    {"", "a type such as i32() or string16()", "leave out the word column", "column"},
    {"", ";", "leave out the word column", "column"},
};

// What the later lines of a statement begin with, where it may have several.
constexpr xstring_view later_lines[] = {"from", "where", "order", "group", "join", "values", ")"};

// Whether a text begins with a word or sign, whatever follows: = in ="x" and =-1, but not in =<.
bool begins(const xstring_view& found, const xstring_view& word) {
    if (!algorithm::str::starts_with(found, word)) return false;
    if (found.length == word.length) return true;
    const char next = found.data[word.length];
    return !is_word(next) && !std::strchr("<>=", next);
}

// The word that ends at a position.
xstring_view word_before(const xstring_view& text, const char* end) {
    const char* at = end;
    while (at != text.data && is_word(at[-1])) --at;
    return {at, u64(end - at)};
}

xstring in_lower_case(const xstring_view& word) {
    xstring lower(word);
    for (u64 i = 0; i < lower.length; ++i) lower.data[i] = algorithm::str::to_lower(lower.data[i]);
    return lower;
}

xstring hint(const xstring_view& text, const char* at, const xstring_view& found,
             const adt::vector<xstring_view>& expected) {
    const auto expects = [&](const xstring_view& word) {
        return std::find(expected.begin(), expected.end(), word) != expected.end();
    };
    // The character here, the one before it, and the last one before it that is no blank.
    const char* before = at;
    while (before != text.data && u8(before[-1]) <= ' ') --before;
    const char here = at != text.data + text.length ? *at : ' ';
    const char previous = at != text.data ? at[-1] : ' ';
    const char last_sign = before != text.data ? before[-1] : ' ';
    if (here == '\r') return "lines must end with a line feed alone, without a carriage return";
    if (here == 0) return "the statement's length must not include the zero byte after it";
    const xstring lower = in_lower_case(found), last = in_lower_case(word_before(text, before));
    const bool goes_on = std::any_of(std::begin(later_lines), std::end(later_lines),
                                     [&](const auto& word) { return begins(lower, word); });
    if (before == text.data && goes_on)
        return "a new statement begins here: the last one ended with its line or at a semicolon";
    if (!(found == lower) && (at == text.data || expects(lower))) return "keywords are lower case";
    for (const auto& habit : habits)
        if ((!habit.found.length || begins(lower, habit.found)) && expects(habit.expected) &&
            (!habit.behind.length || last == habit.behind))
            return xstring(habit.hint);
    if (begins(found, "--")) return "comments begin with # or //";
    if (begins(found, ">") && previous == '<') return "unequal is !=";
    if (last_sign == ';' && !expects("\"") && !expects("commit"))
        return "only one statement at a time";
    if (expects("'") || previous == '\'') return "texts go in double quotes";
    const bool has_letters =
        std::any_of(found.data, found.data + found.length, algorithm::str::is_alphet);
    if (has_letters && algorithm::str::is_digit(*found.data) && !expects("a text in double quotes"))
        return "a name that begins with a digit goes in [ ]";
    if (previous == '\\' && expects("x")) return "a backslash is \\\\";
    if (u8(here) >= 0x80)
        return "names with such letters go in [ ]; if it looks like a blank or quote, retype it";
    if (last == "select" && !expects("an expression"))
        return "a select isn't a value: write it after in, any or all, as in a == any (select ...)";
    // In a where, only 1 < a <= 5 begins with a value.
    const bool has_value_first =
        (expects("<=") || expects(">=")) && !expects("==") && !expects("!=");
    const bool wants_its_column =
        std::strchr("<>=", last_sign) && expects("a column's name") && !expects("a value");
    if (has_value_first || wants_its_column)
        return "a condition begins with a column, as in a > 5; for anything computed, write from t "
               "inner on a * 2 > 5";
    // After "string" a number is missing, before "date()" a column's name.
    const bool is_called = here == '(' && is_word(previous);
    const bool wants_type = expects("16") || expects("a type such as i32() or string16()");
    if (is_called && !expects("(") && !wants_type)
        return match_fn_name(word_before(text, at).data, at) == at
                   ? "only a column can be used here: select year_of(a) as b makes one"
                   : "no function has this name (all are lower case)";
    return "";
}

}  // namespace

xstring explain_syntax(const xstring_view& text, const char* at) {
    // For example from a program that puts parentheses around all conditions with each new one.
    if (eval_err.code == err_info::too_deep) return ": parentheses are nested too deeply";
    const char* const end = text.data + text.length;
    // The first letters of a wrong word may have matched.
    while (at != text.data && at != end && is_word(*at) && is_word(at[-1])) --at;
    const xstring_view found = standing_at(at, end);

    adt::vector<xstring_view> expected;
    for (const expectation& e : expected_at(sql_grammar(), text.data, text.length, at,
                                            [](u16 type) { return word_of(type) != nullptr; })) {
        const xstring_view word = e.type == r_literal ? e.text : *word_of(e.type);
        if (word.length && !(word == "\\") &&
            std::find(expected.begin(), expected.end(), word) == expected.end())
            expected.push_back(word);
    }

    xstring out = found.length ? ", at \"" + xstring(found) + '"'
                               : xstring(at == end ? ", at the end" : ", at a blank");
    const xstring advice = hint(text, at, found, expected);
    if (advice.length) {
        out.append(": ").append(advice);
        const bool names_step = std::strstr(advice.data, "from t inner on") ||
                                std::strstr(advice.data, "from t exists");
        // These steps can't follow a delete or update, but they can follow a select in its where.
        if (names_step && (begins(text, "delete") || begins(text, "update")))
            out.append("; in a delete or update, write where id in (select id, a from t ...)");
        return out;
    }
    const u64 shown = std::min(expected.size, most_expected);
    for (u64 i = 0; i < shown; ++i) {
        out.append(i == 0 ? ": expected " : i + 1 == expected.size ? " or " : ", ");
        const bool is_sign = !is_word(expected[i].data[0]);
        out.append(is_sign ? "'" + xstring(expected[i]) + "'" : xstring(expected[i]));
    }
    if (shown < expected.size) out.append(" ...");
    return out;
}

}  // namespace vor::db::sql
