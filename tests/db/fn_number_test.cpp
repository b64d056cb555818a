#include "db/fn_case.h"

using namespace vor::db::disk;

TEST(fn_number, results) {
    const fn_case cases[] = {
        {"abs", {column({val(-5), val(), val(u32(7))})}, "i32:5 NULL u32:7"},
        {"abs", {column({str("a")})}, nullptr, "unsupport type in function abs\n"},
        {"ceil", {column({val(3), val(1.2f)})}, "double:3.000000 double:2.000000"},
        {"floor", {column({val(-0.5)})}, "double:-1.000000"},
        {"round", {column({val(2.5), val(-2.5)})}, "double:3.000000 double:-3.000000"},
        {"sqrt", {column({val(), val(u8(9))})}, "NULL double:3.000000"},
        {"exp", {column({val(0)})}, "double:1.000000"},
        {"log", {column({val(1), val(0)})}, "double:0.000000 double:-inf"},
        {"log2", {column({val(8)})}, "double:3.000000"},
        {"log10", {column({val(1000)})}, "double:3.000000"},
        {"log1p", {column({val(0.0)})}, "double:0.000000"},
        {"sin", {column({val(0)})}, "double:0.000000"},
        {"cos", {column({val(0)})}, "double:1.000000"},
        {"tan", {column({val(0)})}, "double:0.000000"},
        {"asin", {column({val(1)})}, "double:1.570796"},
        {"acos", {column({val(1)})}, "double:0.000000"},
        {"atan", {column({val(1)})}, "double:0.785398"},
        {"pow",
         {column({val(2)}), column({val(1), str("2"), val(0.5)})},
         "double:2.000000 double:4.000000 double:1.414214"},
        {"pow", {column({val(2)}), none}, "NULL"},
        {"pow",
         {column({str("2")}), column({val(1)})},
         nullptr,
         "unsupport type in function pow\n"},
        {"pi", {}, "double:3.141593"},
        {"pi", {column({val(1)})}, nullptr},
        {"e", {}, "double:2.718282"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn_number, conversions) {
    const dataset::col values = column({str("200"), val(-1.5), val(vor::date())});
    const fn_case cases[] = {
        {"x2i08", {values}, "i08:-56 i08:-1 NULL"},
        {"x2i16", {values}, "i16:200 i16:-1 NULL"},
        {"x2i32", {values}, "i32:200 i32:-1 NULL"},
        {"x2i64", {values}, "i64:200 i64:-1 NULL"},
        {"x2u08", {values}, "u08:200 u08:255 NULL"},
        {"x2u16", {values}, "u16:200 u16:65535 NULL"},
        {"x2u32", {values}, "u32:200 u32:4294967295 NULL"},
        {"x2u64", {values}, "u64:200 u64:18446744073709551615 NULL"},
        {"x2flt", {values}, "float:200.000000 float:-1.500000 NULL"},
        {"x2dbl", {values}, "double:200.000000 double:-1.500000 NULL"},
        {"x2i08", {none}, ""},
        {"x2i32", {none}, nullptr},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn_number, columns_from_a_count) {
    const char* const too_many = "a function makes at most 16777216 rows.\n";
    const fn_case cases[] = {
        {"seq", {column({val(3u)})}, "u64:0 u64:1 u64:2"},
        {"seq", {column({val(0u)})}, ""},
        {"seq", {column({val(3)})}, nullptr, "unsupport type in function seq\n"},
        {"seq", {column({val(), val(3u)})}, nullptr, "unsupport type in function seq\n"},
        {"seq", {column({val(~u64{0})})}, nullptr, too_many},
        {"rand", {column({val(3)})}, nullptr, "unsupport type in function seq\n"},
        {"rand", {column({val(u64{1} << 40)})}, nullptr, too_many},
        {"constants",
         {column({str("x"), str("y")}), column({val(3u)})},
         "string256:x string256:x string256:x"},
        {"constants", {column({val(1)}), column({val(~u32{0})})}, nullptr, too_many},
    };
    for (const fn_case& c : cases) check(c);

    vor::adt::vector<dataset::col> count;
    count.push_back(column({val(1000u)}));
    dataset::col drawn;
    ASSERT_TRUE(dataset::col::eval_fn_rand(drawn, count));
    ASSERT_EQ(drawn.rows(), 1000u);
    double sum = 0;
    for (const val& v : drawn.values) {
        EXPECT_TRUE(double(v) >= 0 && double(v) <= 1);
        sum += double(v);
    }
    EXPECT_NEAR(sum / 1000, 0.5, 0.1);
}
