// Operators on whole columns, and new values for one column of a result set.

#include <gtest/gtest.h>

#include <cmath>

#include "db/sets.h"

using namespace vor::db::disk;

namespace {

const val some_day = val::val_x2date(str("2024-03-01"));
const val noon = val::val_x2time(str("12:00:00"));

// The printed lines of a call, and its result.
template <class F>
std::string printed(F call, bool& result) {
    testing::internal::CaptureStdout();
    result = call();
    return testing::internal::GetCapturedStdout();
}

}  // namespace

// Columns with numbers of one type take a different code path from mixed ones.
TEST(col_ops, columns_of_one_type_compute_like_their_values) {
    const double nan = std::nan(""), huge = 1e308;
    const dataset::col columns[] = {
        column({val(0.0), val(-0.0), val(2.5), val(nan), val(huge)}),
        column({val(i8{-128}), val(i8{0}), val(i8{5}), val(i8{127}), val(i8{-1})}),
        column({val(0u), val(~0u), val(5u), val(7u), val(1u)}),
        column({val(INT64_MIN), val(i64{0}), val(i64{-5}), val(INT64_MAX), val(i64{3})}),
        column({val(~u64{0}), val(u64{0}), val(u64{5}), val(u64{1} << 63), val(u64{3})}),
        column({val(u64{5})}),
        column({val(0.0)}),
    };
    const struct {
        col_op op;
        val (*apply)(const val&, const val&);
    } operators[] = {
        {col_op::plus, val::val_plus},     {col_op::subtract, val::val_minus},
        {col_op::mul, val::val_mul},       {col_op::div, val::val_div},
        {col_op::mod, val::val_mod},       {col_op::rlt_gt, val::val_rlt_gt},
        {col_op::rlt_ge, val::val_rlt_ge}, {col_op::rlt_lt, val::val_rlt_lt},
        {col_op::rlt_le, val::val_rlt_le}, {col_op::rlt_eqt, val::val_rlt_eq},
    };
    for (const auto& o : operators) {
        for (const dataset::col& a : columns) {
            for (const dataset::col& b : columns) {
                dataset::col got = a, want;
                ASSERT_TRUE(dataset::col::eval(o.op, got, b));
                for (u64 i = 0; i < std::max(a.rows(), b.rows()); ++i)
                    want.add(got.ids[i], o.apply(a.val_at(i), b.val_at(i)));
                EXPECT_EQ(show(got, true), show(want, true)) << int(o.op);
            }
        }
    }
}

TEST(col_ops, two_operands) {
    const dataset::col three = column({val(1u), val(2u), val(3u)});
    const dataset::col ten = column({val(10u)});
    const struct {
        col_op op;
        dataset::col a, b;
        const char* result;  // null: refused
        const char* printed = "";
    } cases[] = {
        {col_op::plus, three, ten, "u32:11@1 u32:12@2 u32:13@3"},
        {col_op::subtract, ten, three, "u32:9@1 u32:8@0 u32:7@0"},
        {col_op::plus, column({str("a")}), column({str("b")}), "string256:ab@1"},
        {col_op::plus, column({str("a")}), ten, nullptr, "not support + operator.\n"},
        {col_op::subtract, column({str("a")}), column({str("a")}), nullptr,
         "not support - operator.\n"},
        {col_op::subtract, column({some_day}), column({some_day}), "i32:0@1"},
        {col_op::subtract, column({some_day}), column({noon}), nullptr,
         "not support - operator.\n"},
        {col_op::subtract, column({val()}), ten, "NULL@1"},
        {col_op::mul, column({val(), val(2u)}), ten, "NULL@1 u32:20@2"},
        {col_op::plus, column({val(), val(2u)}), column({str("a")}), nullptr,
         "not support + operator.\n"},
        {col_op::mod, column({str("a")}), ten, nullptr, "not support % operator.\n"},
        {col_op::shift_l, column({val(1)}), ten, nullptr, "not support << operator.\n"},
        {col_op::rlt_lt, three, column({val(2.5)}), "u08:1@1 u08:1@2 u08:0@3"},
        {col_op::rlt_lt, column({some_day}), ten, nullptr, "not support < operator.\n"},
        {col_op::rlt_eqt, column({str("a")}), column({str("a")}), "u08:1@1"},
        // A text compared with a date is converted to one.
        {col_op::rlt_eqt, column({some_day, val()}), column({str("2024-03-01")}),
         "u08:1@1 u08:0@2"},
        {col_op::rlt_lt, column({str("2024-02-29")}), column({some_day, some_day}),
         "u08:1@1 u08:1@0"},
        {col_op::rlt_eqt, column({some_day}), column({str("2024-03-01"), str("1.3.24")}), nullptr,
         "\"1.3.24\" is no date.\n"},
        {col_op::rlt_neq, column({val(), val(1)}), column({val(1)}), "u08:1@1 u08:0@2"},
        {col_op::lgc_or, column({val(1.5)}), ten, nullptr, "not support || operator.\n"},
        {col_op::plus, dataset::col(), ten, nullptr},
        {col_op::plus, ten, dataset::col(), nullptr},
        // Assignment converts to the first value's type; one misfit fails the whole column.
        {col_op::agn, column({val(u8{1}), val(u8{2})}), column({val(7u), val(), val(8u)}),
         "u08:7 NULL u08:8"},
        {col_op::agn, column({val(u8{1})}), column({val(7u), val(300u)}), nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << show(c.a) << " op " << int(c.op) << ' ' << show(c.b));
        dataset::col out = c.a;
        bool done;
        EXPECT_EQ(printed([&] { return dataset::col::eval(c.op, out, c.b); }, done), c.printed);
        EXPECT_EQ(done, c.result != nullptr);
        EXPECT_EQ(show(out, true), c.result ? c.result : show(c.a, true));
    }
}

TEST(col_ops, one_operand) {
    const struct {
        col_op op;
        dataset::col a;
        const char* result;
        const char* printed = "";
    } cases[] = {
        {col_op::lgc_not, column({val(u8{0}), val(u8{5})}), "u08:1@1 u08:0@2"},
        {col_op::bit_not, column({val(0u)}), "u32:4294967295@1"},
        {col_op::bit_not, column({val(0)}), nullptr, "not support ~ operator.\n"},
        {col_op::minus, column({val(u8{200}), val(-1.5)}), "i32:-200@1 double:1.500000@2"},
        {col_op::minus, column({str("a")}), nullptr, "not support - operator.\n"},
        {col_op::minus, dataset::col(), nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(show(c.a, true));
        dataset::col out = c.a;
        bool done;
        EXPECT_EQ(printed([&] { return dataset::col::eval(c.op, out); }, done), c.printed);
        EXPECT_EQ(done, c.result != nullptr);
        EXPECT_EQ(done ? show(out, true) : "", c.result ? c.result : "");
    }
}

TEST(col_ops, decided) {
    const dataset::col zeros = column({val(u8{0}), val(u8{0})}), ones = column({val(u8{1})}),
                       both = column({val(u8{0}), val(u8{1})});
    EXPECT_TRUE(zeros.decided(col_op::lgc_and));
    EXPECT_FALSE(both.decided(col_op::lgc_and));
    EXPECT_TRUE(ones.decided(col_op::lgc_or));
    EXPECT_FALSE(both.decided(col_op::lgc_or));
}

TEST(col_ops, recompute) {
    const dataset set = table({"n", "s", "d"}, {{val(1u), str("a"), some_day},
                                                {val(2u), str("b"), some_day},
                                                {val(3u), str("c"), some_day}});
    const dataset::col one = column({val(1u)}), text = column({str("x"), str("y")});
    const struct {
        col_op op;
        u64 column;
        dataset::col operand;
        const char* result;
        const char* printed = "";
    } cases[] = {
        {col_op::plus, 0, one, "n|1:2|2:3|3:4"},
        {col_op::plus, 1, text, "s|1:ax|2:by|3:cy"},
        {col_op::agn, 0, text, "n|1:x|2:y|3:y"},
        {col_op::agn, 0, {}, "n|1:NULL|2:NULL|3:NULL"},
        {col_op::plus, 1, one, nullptr, "not same string in += operator.\n"},
        {col_op::subtract, 2, column({some_day}), nullptr, "not support -= operator.\n"},
        {col_op::subtract, 0, {}, "n|1:NULL|2:NULL|3:NULL"},
        {col_op::mod, 1, one, nullptr, "not support %= operator.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.column << ' ' << int(c.op));
        dataset out = set;
        bool done;
        EXPECT_EQ(printed([&] { return out.recompute(c.op, c.column, c.operand); }, done),
                  c.printed);
        EXPECT_EQ(done, c.result != nullptr);
        if (!done) continue;
        vor::adt::vector<u64> column;
        column.push_back(c.column);
        out.project(column, false);
        EXPECT_EQ(show(out), c.result);
    }
    dataset empty = table({"n"}, {});
    EXPECT_FALSE(empty.recompute(col_op::agn, 0, one));
}
