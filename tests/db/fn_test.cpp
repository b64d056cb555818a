// Built-in functions on texts and whole columns, and what all functions have in common.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>

#include "db/fn_case.h"
#include "db/fn_list.h"
#include "util/refuse.h"

using namespace vor::db::disk;

namespace {

val d(const char* s) {
    return val::val_x2date(str(s));
}

const dataset::col numbers = column({val(3), val(), val(1), val(3), val(2), val(1)});

}  // namespace

TEST(fn, lookup) {
    EXPECT_TRUE(vor::db::find_fn("x2str04"));
    for (const char* name : {"x2str4", "reg_replace", "id", "log1", "", "ABS"})
        EXPECT_FALSE(vor::db::find_fn(name)) << name;
}

TEST(fn, contract) {
    const fn_case cases[] = {
        {"length", {column({str("a")}), column({str("b")})}, nullptr},
        {"length", {none}, nullptr},
        {"length", {column({val(1)})}, nullptr, "unsupport type in function length\n"},
        {"trim", {column({val(1)})}, nullptr},
        {"concat",
         {column({str("a"), str("b"), str("c")}), column({str("x"), str("y")})},
         "string256:ax string256:by string256:cy"},
        {"avg", {column({str("a")})}, nullptr, "unsupport type in function avg\n"},
        {"stddev", {column({str("a")})}, nullptr, "unsupport type in function var\n"},
        {"min_k", {numbers, column({val(2)})}, nullptr, "unsupport type in function min_k\n"},
        {"range",
         {numbers, column({val(1)}), column({val(2u)})},
         nullptr,
         "invalid param 1 in range\n"},
        {"range",
         {numbers, column({val(1u)}), column({val(2)})},
         nullptr,
         "invalid param 2 in range\n"},
        {"all_case", {column({val(1)})}, nullptr, "unsupport type in function lcase\n"},
        {"fuzzy_match",
         {column({val(1)}), column({str("a")})},
         nullptr,
         "unsupport type in function reg_match\n"},
        {"reg_match",
         {column({val(1)}), column({str("a")})},
         nullptr,
         "unsupport function reg_match\n"},
    };
    for (const fn_case& c : cases) check(c);
}

// A select of the first rows relies on this: a row's result doesn't depend on other rows, and only
// the kinds of the arguments decide whether they are accepted and which type results. So the first
// value of each kind stands for all (db/sql/sure_expr.cpp).
TEST(fn, rows_stand_alone) {
    const vor::date day{2000, 1, 1}, far_day{65535, 12, 31};
    const vor::time midnight{0, 0, 0, 0}, long_time{255, 59, 59, 0};
    const dataset::col kinds[] = {
        column({val(u8{1}), val(), val(u8{0}), val(u8{255})}),
        column({val(i64{1}), val(), val(INT64_MIN), val(i64{-1})}),
        column({val(1.0), val(), val(std::nan("")), val(-1e300)}),
        column({str("1"), val(), str(""), str("2024-02-30"), str("2024-02-29 01:02:03")}),
        column({val(day), val(), val(vor::date{0, 0, 0}), val(far_day)}),
        column({val(midnight), val(), val(vor::time()), val(long_time)}),
        column(
            {val(vor::date_time{day, midnight}), val(), val(vor::date_time{far_day, long_time})}),
    };
    const auto stands_for = [](val_info example, val_info type) {
        return !example.is_valid() || !type.is_valid() || type == example ||
               (example.sign == sign_signed && type.is_integer());
    };
    const vor::util::muted quiet;
    std::mt19937 dice;
    std::map<std::string, u64> taken;
    for (u64 n = 0; n < 4 * 512; ++n) {
        constexpr u64 rows = 6;
        const u64 constant = n % 4;  // one argument, or none, has a single row
        vor::adt::vector<dataset::col> all, alone[rows];
        for (u64 digits = n / 4; digits % 8; digits /= 8) {  // one for each argument
            const dataset::col& kind = kinds[digits % 8 - 1];
            dataset::col argument = column({kind.values[0]});
            while (all.size != constant && argument.rows() < rows)
                argument.add(0, kind.values[dice() % kind.rows()]);
            for (u64 r = 0; r < rows; ++r) alone[r].push_back(column({argument.val_at(r)}));
            all.push_back(argument);
        }
#define VOR_NAME(name) #name,
        for (const char* name : {VOR_ROW_FN_LIST(VOR_NAME)}) {
            SCOPED_TRACE(name);
            const vor::db::fn_evaluator eval = vor::db::find_fn(name);
            dataset::col out;
            const bool done = eval(out, all);
            taken[name] += done;
            for (u64 r = 0; r < rows; ++r) {
                dataset::col one;
                const std::string given =
                    eval(one, alone[r]) ? show(one.val_at(0), true) : "refused";
                if (!done && given == "NULL") continue;  // a NULL is of every kind
                ASSERT_EQ(given, done ? show(out.val_at(r), true) : "refused");
                ASSERT_TRUE(stands_for(out.val_at(0).info(), out.val_at(r).info()));
            }
        }
#undef VOR_NAME
    }
    for (const auto& [name, times] : taken) EXPECT_GT(times, 0) << name;
}

TEST(fn, aggregates) {
    const fn_case cases[] = {
        {"count", {none}, "u64:0"},
        {"count", {numbers}, "u64:6"},
        {"sum", {none}, nullptr},
        {"sum", {column({val(i8{-1})})}, "i64:-1"},
        {"sum", {column({val(4'000'000'000u), val(4'000'000'000u)})}, "u64:8000000000"},
        {"sum", {column({val(2'000'000'000), val(2'000'000'000)})}, "i64:4000000000"},
        {"sum", {column({str("a"), str("b"), str("c")})}, "string256:cba"},
        {"product", {column({val(100'000u), val(100'000u)})}, "u64:10000000000"},
        // Only the end result must fit.
        {"sum", {column({val(~u64{0}), val(5u), val(-6)})}, "u64:18446744073709551614"},
        {"product", {column({val(~u64{0}), val(~u64{0}), val(~u64{0}), val(0)})}, "i64:0"},
        {"product", {column({val(~u64{0}), val(2u)})}, "NULL"},
        {"sum", {column({val(vor::date()), val(vor::date())})}, "NULL"},
        {"avg", {column({val(~u64{0}), val(~u64{0})})}, "u64:18446744073709551615"},
        {"avg", {column({val(), val(1)})}, "NULL"},
        {"var", {column({val(1), val()})}, "NULL"},
        {"stddev", {column({val(), val(1)})}, "NULL"},
        {"avg", {column({val(1u), val(2u)})}, "u64:1"},
        {"avg", {column({val(-4), val(-2)})}, "i64:-3"},
        {"avg", {column({val(1.0), val(2.0)})}, "double:1.500000"},
        {"var", {column({val(1), val(2), val(3), val(4)})}, "double:1.250000"},
        {"stddev", {column({val(1.0), val(5.0)})}, "double:2.000000"},
        {"min", {column({val(), val(std::nan("")), val(2), val(1)})}, "i32:1"},
        {"max", {column({val(), val(std::nan("")), val(2), val(3), val()})}, "i32:3"},
        {"min", {column({val(), val()})}, "NULL"},
        {"max", {column({str("ab"), str("b"), str("abc")})}, "string256:b"},
        {"count_unique", {numbers}, "u64:4"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn, selections) {
    const dataset::col two = column({val(2u)}), zero = column({val(0u)}), ten = column({val(10u)});
    const fn_case cases[] = {
        {"unique", {numbers}, "i32:3@1 NULL@2 i32:1@3 i32:2@5"},
        {"sort", {numbers}, "NULL@2 i32:1@6 i32:1@3 i32:2@5 i32:3@4 i32:3@1"},
        {"min_k", {numbers, two}, "NULL@2 i32:1@6"},
        {"max_k", {numbers, two}, "i32:3@1 i32:3@4"},
        {"min_k", {numbers, zero}, ""},
        {"first", {numbers}, "i32:3@1"},
        {"last", {numbers}, "i32:1@6"},
        {"first_k", {numbers, two}, "i32:3@1 NULL@2"},
        {"last_k", {numbers, two}, "i32:2@5 i32:1@6"},
        {"nth", {numbers, two}, "NULL@2"},
        {"nth", {numbers, zero}, nullptr},
        {"nth", {numbers, ten}, nullptr},
        {"nth", {numbers, column({val((u64{1} << 32) + 1)})}, nullptr},
        {"range", {numbers, column({val(5u)}), ten}, "i32:2@5 i32:1@6"},
        {"range", {numbers, two, column({val(1u)})}, nullptr},
        {"range", {numbers, zero, two}, nullptr},
        {"range", {numbers, ten, ten}, nullptr},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn, texts) {
    const auto s = [](const char* text) { return column({str(text)}); };
    const auto n = [](u32 number) { return column({val(number)}); };
    const char* const nowhere = "u64:18446744073709551615";
    const char* const too_short = "replace() reaches beyond the end of a text.\n";
    const fn_case cases[] = {
        {"x2str04", {column({val(12345), d("2024-03-01")})}, "string04:123 string04:202"},
        {"raw2hex", {column({val(u16{258}), str("AB")})}, "string08:0201 string256:4142"},
        {"hex2raw", {s("4142")}, "string256:AB"},
        {"hex2raw", {column({str("41"), str("42")})}, nullptr},
        {"concat", {column({val(fs_str<4>("ab", 2))}), s("cd")}, "string04:abc"},
        {"length", {column({str("\xc3\xa9"), val()})}, "u64:2 NULL"},
        {"contain", {s("abcabc"), column({str("bc"), str("x"), str("")})}, "u08:1 u08:0 u08:0"},
        {"starts", {s("abc"), column({str("ab"), str("abcd"), str("")})}, "u08:1 u08:0 u08:1"},
        {"ends", {s("abc"), column({str("bc"), str("ab"), str("")})}, "u08:1 u08:0 u08:1"},
        {"find_first", {s("abcabc"), s("bc")}, "u64:1"},
        {"find_first", {s("abc"), s("")}, nowhere},
        {"find_last",
         {column({str("abcabc"), str("aaa")}), column({str("bc"), str("aa")})},
         "u64:4 u64:1"},
        {"find_last", {s(""), s("a")}, nowhere},
        {"find_first_of", {s("hello"), s("lo")}, "u64:2"},
        {"find_last_of", {s("hello"), s("lo")}, "u64:3"},
        {"find_last_of", {s("hello"), s("")}, nowhere},
        {"trim", {s("  a b  ")}, "string256:a b"},
        {"trim_l", {column({str(" \ta "), str("   ")})}, "string256:\ta  string256:"},
        {"trim_r", {s(" a ")}, "string256: a"},
        {"lcase", {column({val(fs_str<8>("AbC\xc3", 4)), val()})}, "string08:abc\xc3 NULL"},
        {"ucase", {s("aZ{")}, "string256:AZ{"},
        {"all_case", {s("a1b")}, "string256:a1b string256:A1b string256:a1B string256:A1B"},
        {"all_case", {s("")}, ""},
        {"all_case", {column({str("a"), str("b")})}, nullptr},
        {"all_case",
         {s("abcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwxyz")},
         nullptr,
         "a function makes at most 16777216 rows.\n"},
        {"replace", {s("abcdef"), n(1), n(2), s("XYZ")}, "string256:aXYZdef"},
        {"replace", {s("abcdef"), n(1), n(0), s("XYZ")}, "string256:abcdef"},
        {"replace", {s("abc"), n(2), n(5), s("x")}, nullptr, too_short},
        {"replace", {s("abc"), n(~0u), n(~0u), s("x")}, nullptr, too_short},
        {"replace", {s("abc"), column({val(2)}), column({val(-1)}), s("x")}, nullptr, too_short},
        {"substr", {s("abc"), column({val(u64{1} << 32)}), n(3)}, "string256:"},
        {"replace", {s("abc"), s("2"), n(5), s("x")}, nullptr},
        {"substr",
         {s("abcdef"), column({val(2), val(4), val(6), val(9)}), n(3)},
         "string256:cde string256:ef string256: string256:"},
        {"fuzzy_match",
         {column({str("hello world"), str("ab"), str("")}),
          column({str("wrld"), str("abcdef"), str("a")})},
         "u08:1@1 u08:0@2 u08:0@3"},
        {"fuzzy_match", {s("abcd"), s("abxy"), n(1)}, "u08:0@1"},
        {"fuzzy_match", {s("abcd"), s("abxy"), n(0)}, "u08:1@1"},
        {"hash_passwd", {s("root")}, "string256:7E8D76EE712F8E019C5F5A64C75E3400"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn, reg_match) {
    const fn_case cases[] = {
        {"reg_match",
         {column({str("abc"), str("bc"), val()}), column({str("a.*")})},
         "i32:1@1 i32:0@2 NULL@3"},
        {"reg_match", {none, column({str("a")})}, ""},
        {"reg_match", {column({str("a")}), column({str("(")})}, "i32:0@1"},
        {"reg_match", {column({str("a")})}, nullptr},
    };
    for (const fn_case& c : cases) check(c);
}
