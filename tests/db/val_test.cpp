#include "db/val.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <string>

#include "text.h"

namespace vor::db::disk {

void PrintTo(const val& v, std::ostream* out) {
    const u8 index = v.info().index();
    *out << (index == no_column_type ? "NULL" : type_name_t[index]) << ' ';
    text_room room;
    const xstring_view text = val::as_str(v, room);
    out->write(text.data, static_cast<std::streamsize>(text.length));
}

namespace {

val str(const std::string& s) {
    return val::fs_from_str(s.data(), s.size());
}

template <u16 N>
val str(const std::string& s) {
    return val(fs_str<N>(s.data(), s.size()));
}

val on(u16 year, u8 month, u8 day) {
    return val(date{year, month, day});
}
val at(u8 hour, u8 minute, u8 second, u32 nano = 0) {
    return val(time{hour, minute, second, nano});
}
val at(date d, time t) {
    return val(date_time{d, t});
}

// The same type and the same value, NULL and NaN included.
void expect_same(const val& got, const val& expected) {
    EXPECT_TRUE(got.info() == expected.info() && adt::order<val>::cmp(got, expected) == 0)
        << "got " << testing::PrintToString(got) << ", not " << testing::PrintToString(expected);
}

const double nan = std::numeric_limits<double>::quiet_NaN();

TEST(val, owns_its_text) {
    const std::string longest(255, 'x');
    for (const std::string& s : {std::string(), std::string("short"), longest}) {
        val a = str(s);
        val b = a;
        val c = std::move(a);
        EXPECT_TRUE(a.is_null());
        b = *&b;
        a = c;
        c = val(u8(7));
        EXPECT_EQ(a.text(), xstring_view(s.data(), s.size()));
        expect_same(a, b);
        expect_same(c, val(u8(7)));
        EXPECT_EQ(fs_str<8>(b).view(), xstring_view(s.data(), std::min<u64>(s.size(), 7)));
    }
}

TEST(val, comes_back_from_its_bytes) {
    for (const val& v : {val(i8(-1)), val(u64(1) << 63), val(1.5f), val(-0.1), str<4>("abc"),
                         str(std::string(255, 'x')), on(2024, 2, 29), at(1, 2, 3, 4),
                         at({2024, 2, 29}, {1, 2, 3, 4}), val()})
        expect_same(val::from_bytes(v.info(), v.bytes().data, v.bytes().length), v);
    EXPECT_TRUE(val::from_bytes({200, 1, 9}, "12345678", 8).is_null());
}

TEST(val, one_order_for_all_values) {
    const val ascending[] = {
        val(),
        val(-std::numeric_limits<double>::infinity()),
        val(std::numeric_limits<i64>::min()),
        val(i8(-1)),
        val(0.5f),
        val(u8(1)),
        val(i64(1) << 53),
        val((i64(1) << 53) + 1),  // as a double it would equal the one before
        val(std::numeric_limits<u64>::max()),
        val(nan),
        str("\x80"),
        str<4>("ab"),
        str("abc"),
        on(2024, 1, 1),
        at(0, 0, 0),
        at({2024, 1, 1}, {0, 0, 0, 0}),
    };
    for (const val& a : ascending)
        for (const val& b : ascending) {
            const i64 c = adt::order<val>::cmp(a, b);
            EXPECT_EQ((c > 0) - (c < 0), (&a > &b) - (&a < &b))
                << testing::PrintToString(a) << " and " << testing::PrintToString(b);
        }
    EXPECT_TRUE(val(i32(-1)) == val(i64(-1)) && val(u8(2)) == val(2.0f));
    EXPECT_TRUE(str<4>("ab") == str("ab"));
    EXPECT_TRUE(val() != val() && !(val() < val(1)) && !(val() > val(1)));
    EXPECT_TRUE(val(nan) != val(nan) && !(val(1.0) < val(nan)) && !(val(nan) > val(1.0)));
}

TEST(val, member_arithmetic_stays_in_the_type) {
    expect_same(val(u8(200)) + val(u8(100)), val(i32(300)));
    expect_same(val(u16(65535)) * val(u16(65535)), val(i32(-131071)));
    expect_same(val(i32(INT32_MIN)) / val(i32(-1)), val(i32(INT32_MIN)));
    expect_same(val(i64(1)) / val(i64(0)), val());
    expect_same(on(2024, 3, 1) - on(2024, 2, 28), val(i32(2)));
    expect_same(str<4>("abc") + str("xyz"), str<4>("abc"));
    expect_same(str<32>("ab") + str("cd"), str<32>("abcd"));
    expect_same(str(std::string(200, 'x')) + str(std::string(200, 'x')),
                str(std::string(255, 'x')));

    expect_same(val(u64(7)).div(2), val(u64(3)));
    expect_same(val(i64(-7)).div(2), val(i64(-3)));
    expect_same(val(7.0).div(2), val(3.5));
    expect_same(val(7.0).div(0), val());
    expect_same(str("7").div(2), val());
}

TEST(val, operators) {
    const i64 min = std::numeric_limits<i64>::min();
    const u64 max = std::numeric_limits<u64>::max();
    using op = val (*)(const val&, const val&);
    const op plus = val::val_plus, minus = val::val_minus, mul = val::val_mul, div = val::val_div,
             mod = val::val_mod;
    struct {
        op f;
        val a, b, expected;
    } cases[] = {
        // the result type of each pair of widths and signs
        {plus, val(i8(100)), val(i8(100)), val(i32(200))},
        {plus, val(u8(255)), val(u8(1)), val(i32(256))},
        {plus, val(i32(-1)), val(i8(-1)), val(i64(-2))},
        {plus, val(u32(4294967295)), val(u8(1)), val(u64(4294967296))},
        {plus, val(i64(-1)), val(i64(-1)), val(i64(-2))},
        {plus, val(max), val(u32(2)), val()},
        {plus, val(min), val(-1), val()},
        {plus, val(INT64_MAX), val(1), val(u64(1) << 63)},
        {plus, val(1.5f), val(1), val(2.5f)},
        {plus, val(1.5f), val(1.0), val(2.5)},
        {mul, val(i32(-1)), val(1.5), val(-1.5)},
        {mul, val(i32(-3)), val(i32(5)), val(i64(-15))},
        {mul, val(u16(65535)), val(u16(65535)), val(i64(4294836225))},
        {mul, val(u32(100000)), val(u32(100000)), val(u64(10000000000))},
        {mul, val(max), val(max), val()},
        {minus, val(u64(3)), val(u64(5)), val(i64(-2))},
        {minus, val(u32(5)), val(u32(3)), val(u32(2))},
        // division
        {div, val(i16(-7)), val(u8(2)), val(i32(-3))},
        {div, val(i32(-7)), val(i32(2)), val(i64(-3))},
        {div, val(min), val(i64(-1)), val(u64(1) << 63)},
        {div, val(max), val(i8(2)), val(i64(max / 2))},
        {div, val(1), val(0), val()},
        {div, val(1), val(0.0), val()},
        {div, val(1), val(1e-50), val(1 / 1e-50)},
        {mod, val(u8(200)), val(i8(-3)), val(i32(2))},
        {mod, val(i32(-7)), val(i32(2)), val(i64(-1))},
        {mod, val(min), val(i64(-1)), val(i64(0))},
        {mod, val(7.5f), val(2), val(1.5f)},
        {mod, val(7.5), val(0), val()},
        // NULL, and kinds that don't go together
        {plus, val(5), val(), val()},
        {minus, val(), val(5), val()},
        {mul, val(), val(), val()},
        {plus, on(2024, 1, 1), val(5), val()},
        {plus, val(5), str("5"), val()},
        {minus, str("ab"), str("b"), val()},
        {minus, on(2024, 1, 1), at(1, 0, 0), val()},
        // texts, dates, times
        {plus, str("ab"), str("cd"), str("abcd")},
        {plus, str(std::string(200, 'x')), str(std::string(56, 'x')), str(std::string(255, 'x'))},
        {plus, str(std::string(200, 'x')), str(std::string(57, 'x')), val()},
        {minus, on(2024, 3, 1), on(2024, 2, 1), val(i32(29))},
        {minus, at(0, 0, 1), at(0, 0, 0, 500'000'000), val(i64(500'000'000))},
        {minus, at({2024, 3, 1}, {0, 0, 0}), at({2024, 2, 29}, {0, 0, 0}), val(nanos_of_day)},
        {minus, at({2300, 1, 1}, {0, 0, 0}), at({2000, 1, 1}, {0, 0, 0}), val()},
        // comparisons go by value
        {val::val_rlt_lt, val(i8(-1)), val(i8(0)), val(u8(1))},
        {val::val_rlt_eq, val(u8(255)), val(i8(-1)), val(u8(0))},
        {val::val_rlt_gt, val(max), val(i32(-1)), val(u8(1))},
        {val::val_rlt_lt, str("ab"), str("abc"), val(u8(1))},
        {val::val_rlt_le, on(2024, 1, 1), on(2024, 1, 1), val(u8(1))},
        {val::val_rlt_eq, val(), val(0), val(u8(0))},
        {val::val_rlt_ge, val(nan), val(nan), val(u8(0))},
        // logic and bits
        {val::val_lgc_and, val(i64(1) << 40), val(1), val(u8(1))},
        {val::val_lgc_or, val(0), val(), val(u8(0))},
        {val::val_bit_or, val(i8(-1)), val(u8(0)), val(i32(255))},
        {val::val_bit_or, val(i32(-2)), val(u64(0)), val(u64(4294967294))},
        {val::val_bit_xor, val(u32(5)), val(u8(1)), val(u32(4))},
        {val::val_bit_or, val(), val(5u), val()},
        {val::val_shift_l, val(u8(1)), val(33), val(i32(2))},
        {val::val_shift_l, val(u64(1)), val(65), val(u64(2))},
        {val::val_shift_r, val(i8(-16)), val(2), val(i32(60))},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.a) + " and " + testing::PrintToString(c.b));
        expect_same(c.f(c.a, c.b), c.expected);
    }
}

TEST(val, operators_of_one_value) {
    struct {
        val (*f)(const val&);
        val a, expected;
    } cases[] = {
        {val::val_negate, val(u8(200)), val(i32(-200))},
        {val::val_negate, val(i8(-128)), val(i32(128))},
        {val::val_negate, val(u32(4294967295)), val(i64(-4294967295))},
        {val::val_negate, val(i64(INT64_MIN)), val(u64(1) << 63)},
        {val::val_negate, val(~u64(0)), val()},
        {val::val_negate, val(1.5f), val(-1.5f)},
        {val::val_negate, val(), val()},
        {val::val_lgc_not, val(u16(0)), val(u8(1))},
        {val::val_lgc_not, val(0.0f), val()},
        {val::val_bit_not, val(u8(0)), val(i32(-1))},
        {val::val_bit_not, val(u32(0)), val(u32(4294967295))},
        {val::val_abs, val(i16(-5)), val(i16(5))},
        {val::val_abs, val(i8(-128)), val(i64(128))},
        {val::val_abs, val(-1.5f), val(1.5)},
        {val::val_abs, val(), val()},
        {val::val_ceil, val(-1.2), val(-1.0)},
        {val::val_floor, val(-1.2f), val(-2.0)},
        {val::val_round, val(-2.5f), val(-3.0)},
        {val::val_round, val(7), val(7.0)},
        {val::val_sqrt, val(i32(-4)), val(nan)},
        {val::val_sqrt, val(std::numeric_limits<u64>::max()), val(4294967296.0)},
        {val::val_log, val(0), val(-std::numeric_limits<double>::infinity())},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.a));
        expect_same(c.f(c.a), c.expected);
    }
    expect_same(val::val_pow(val(2), str("0.5")), val(std::sqrt(2.0)));
    expect_same(val::val_pow(val(2.0), val()), val(1.0));
    expect_same(val::val_pow(val(16777217), val(1)), val(16777217.0));
}

TEST(val, conversions) {
    const auto i08 = column_type<i8>::info, u08 = column_type<u8>::info,
               u16_ = column_type<u16>::info, i32_ = column_type<i32>::info,
               u32_ = column_type<u32>::info, i64_ = column_type<i64>::info,
               u64_ = column_type<u64>::info, dbl = column_type<double>::info,
               string04 = column_type<fs_str<4>>::info, string08 = column_type<fs_str<8>>::info,
               day = column_type<date>::info, clock = column_type<time>::info,
               both = column_type<date_time>::info;
    const bool plain = false, force = true;
    struct {
        val v;
        val_info target;
        bool parse;
        val expected;
    } cases[] = {
        // integers keep their low bits
        {val(u8(200)), i08, plain, val(i8(-56))},
        {val(i16(-1)), u16_, plain, val(u16(65535))},
        {val(300.7), i08, plain, val(i8(44))},
        {val(-1.9f), i08, plain, val(i8(-1))},
        {val(-1.0), u64_, plain, val(~u64(0))},
        {val(1.8e19), u64_, plain, val(u64(18000000000000000000u))},
        {val(1e300), i64_, plain, val(std::numeric_limits<i64>::max())},
        {val(nan), i32_, plain, val(0)},
        {val(~u64(0)), dbl, plain, val(18446744073709551615.0)},
        // texts as numbers
        {str("  -42abc"), i32_, plain, val()},
        {str("  -42abc"), i32_, force, val(-42)},
        {str("-42"), u32_, force, val(u32(0))},
        {str(""), u32_, force, val(u32(0))},
        {str("300"), i08, force, val(i8(44))},
        {str("1e3"), dbl, force, val(1000.0)},
        {str(" +1.5x"), dbl, force, val(1.5)},
        {str("0x10"), dbl, force, val(16.0)},
        {str("abc"), dbl, force, val(0.0)},
        {on(2024, 1, 1), i32_, force, val()},
        {val(), i32_, force, val()},
        // dates and times
        {str("2024-02-29"), day, plain, on(2024, 2, 29)},
        {str("2024-02-29T10:00"), day, plain, on(2024, 2, 29)},
        {str("2023-02-29"), day, plain, val()},
        {str("2024-2-29"), day, plain, val()},
        {str("2024-00-10"), day, plain, val()},
        {str("0000-00-00"), day, plain, on(0, 0, 0)},
        {str("23:59:59.5"), clock, plain, at(23, 59, 59, 500'000'000)},
        {str("12:00:00.0000000019999"), clock, plain, at(12, 0, 0, 1)},
        {str("12:00:00x"), clock, plain, at(12, 0, 0)},
        {str("24:00:00"), clock, plain, val()},
        {str("10000-01-01"), day, plain, on(10000, 1, 1)},
        {str("65536-01-01"), day, plain, val()},
        {str("02024-01-01"), day, plain, val()},
        {str("12:00"), clock, plain, val()},
        {str("2024-01-15T08:30:00.25"), both, plain, at({2024, 1, 15}, {8, 30, 0, 250'000'000})},
        {str("0000-00-00 00:00:00"), both, plain, val(date_time())},
        {str("2024-01-15"), both, plain, val()},
        {on(2024, 1, 15), both, plain, at({2024, 1, 15}, {0, 0, 0})},
        {at({2024, 1, 15}, {8, 0, 0}), clock, plain, at(8, 0, 0)},
        {at(8, 0, 0), both, plain, val()},
        // texts from anything
        {val(12345), string04, plain, str<4>("123")},
        {val(1.5f), string08, plain, str<8>("1.50000")},
        {str("abcdef"), string04, plain, str<4>("abc")},
        {val(), string04, force, val()},
        {val(5), val_info(), force, val()},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.v) + " to index " + std::to_string(c.target.index()));
        expect_same(c.parse ? val::val_x2val_force(c.v, c.target) : val::val_x2val(c.v, c.target),
                    c.expected);
    }
    expect_same(val::int2val(-1, u08), val(u8(255)));
    expect_same(val::uint2val(3, column_type<float>::info), val(3.0));
    expect_same(val::int2val(3, string04), val());
}

TEST(val, texts_and_their_hexadecimal_form) {
    EXPECT_EQ(val::fs_from_str(xstring(256, 'x')).text().length, 255u);
    EXPECT_TRUE(val::fs_from_str(xstring(257, 'x')).is_null());

    expect_same(val::val_hex2str("4142", 4), str("AB"));
    expect_same(val::val_hex2str("41zz42", 6), str(std::string("A\0\0", 3)));
    expect_same(val::val_hex2str("414", 3), str("A"));
    EXPECT_TRUE(val::val_hex2str(xstring(514, '0').data, 514).is_null());

    expect_same(val::val_raw2hex(val(i8(1))), str<4>("01"));
    expect_same(val::val_raw2hex(val(u16(258))), str<8>("0201"));
    expect_same(val::val_raw2hex(on(2024, 1, 15)), str<32>("e807010f"));
    expect_same(val::val_raw2hex(str("AB")), str("4142"));
    expect_same(val::val_raw2hex(val()), val());
}

TEST(val, columns_refuse_numbers_they_cannot_hold) {
    struct {
        val v;
        val_info column;
        fit result;
        val expected;
    } cases[] = {
        {val(255), column_type<u8>::info, fit::taken, val(u8(255))},
        {val(256), column_type<u8>::info, fit::out_of_range, val()},
        {val(-1), column_type<u64>::info, fit::out_of_range, val()},
        {val(~u64(0)), column_type<i64>::info, fit::out_of_range, val()},
        {val(-0.5), column_type<u8>::info, fit::taken, val(u8(0))},
        {val(127.9), column_type<i8>::info, fit::taken, val(i8(127))},
        {val(128.0f), column_type<i8>::info, fit::out_of_range, val()},
        {val(0x1p63), column_type<i64>::info, fit::out_of_range, val()},
        {val(0x1p64), column_type<u64>::info, fit::out_of_range, val()},
        {val(nan), column_type<i32>::info, fit::out_of_range, val()},
        {str("12"), column_type<i32>::info, fit::null, val()},
        {val(), column_type<i32>::info, fit::null, val()},
        {str("abcdef"), column_type<fs_str<4>>::info, fit::taken, str<4>("abc")},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.v));
        val out;
        EXPECT_EQ(val_to_column(c.v, c.column, out), c.result);
        if (c.result == fit::taken) expect_same(out, c.expected);
    }
}

template <class T>
void expect_cell(const char* text, fit result, T expected = {}) {
    SCOPED_TRACE(std::string(column_type<T>::name) + ' ' + text);
    T out{};
    EXPECT_EQ(text_to_column<T>(text, out), result);
    if (result == fit::taken) expect_same(val(out), val(expected));
}

TEST(val, csv_cells_say_exactly_a_value) {
    expect_cell<i8>(" -128\t", fit::taken, -128);
    expect_cell<i8>("128", fit::out_of_range);
    expect_cell<u8>("-0", fit::taken, 0);
    expect_cell<u8>("-5", fit::out_of_range);
    expect_cell<u8>("+7", fit::taken, 7);
    expect_cell<i64>("-9223372036854775808", fit::taken, std::numeric_limits<i64>::min());
    expect_cell<u64>("18446744073709551616", fit::out_of_range);
    for (const char* none : {"12ab", "x", "\"18\"", "1 2", "-", "+-1", ".", "1e", "1e+", "1.5",
                             "1e-1", "0.1e0", "0x10", "1.2.3", "99999999999999999999999.5"})
        expect_cell<i32>(none, fit::null);
    for (const char* zero : {"", "  ", "0.000", "0e99999999999999999999", "-0.0"})
        expect_cell<i32>(zero, fit::taken, 0);
    expect_cell<i32>("3.0", fit::taken, 3);
    expect_cell<i32>("-1.50e3", fit::taken, -1500);
    expect_cell<i32>("1200e-2", fit::taken, 12);
    expect_cell<i32>("1e10", fit::out_of_range);
    expect_cell<u64>("1844674407370955161500e-2", fit::taken, ~u64(0));
    expect_cell<u64>("1e99999999999999999999", fit::out_of_range);
    expect_cell<u64>("100000000000000000000000000", fit::out_of_range);

    expect_cell<double>("1e-300", fit::taken, 1e-300);
    expect_cell<double>(" +.5 ", fit::taken, 0.5);
    expect_cell<double>("", fit::taken, 0);
    expect_cell<double>("-inf", fit::taken, -std::numeric_limits<double>::infinity());
    expect_cell<double>("-nan", fit::taken, nan);
    expect_cell<double>("1e-999", fit::taken, 0);
    expect_cell<double>("1e999", fit::out_of_range);
    expect_cell<float>("1e39", fit::out_of_range);
    for (const char* none : {"1,5", "1.5x", "+-1", "abc", "0x1p3"})
        expect_cell<double>(none, fit::null);

    expect_cell<fs_str<4>>("abc", fit::taken, {"abc", 3});
    expect_cell<fs_str<4>>("abcd", fit::out_of_range);
    expect_cell<date>("2024-02-29", fit::taken, {2024, 2, 29});
    expect_cell<date>("28277-01-18", fit::taken, {28277, 1, 18});
    for (const char* zero : {"", "0000-00-00"}) expect_cell<date>(zero, fit::taken, {0, 0, 0});
    for (const char* none : {"2023-02-29", "2012/01/01", "2024-02-29 ", "2024-02-29 10:00:00"})
        expect_cell<date>(none, fit::null);
    expect_cell<time>("255:59:59.000000001", fit::taken, {255, 59, 59, 1});
    expect_cell<time>("", fit::taken, {0, 0, 0});
    for (const char* none :
         {"25:61:00", "256:00:00", "1:00:00", "12:00:00.", "12:00:00.0000000001"})
        expect_cell<time>(none, fit::null);
    expect_cell<date_time>("2024-01-02T03:04:05.5000000000", fit::taken,
                           {{2024, 1, 2}, {3, 4, 5, 500'000'000}});
    expect_cell<date_time>("", fit::taken);
    expect_cell<date_time>("0000-00-00 00:00:00", fit::taken);
    for (const char* none : {"2024-01-02", "2024-01-02 24:00:00", "2024-01-02x03:04:05"})
        expect_cell<date_time>(none, fit::null);
}

TEST(val, display_texts) {
    struct {
        val v;
        const char* text;
    } cases[] = {
        {val(1.5f), "1.500000000"},
        {val(0.0), "0.00000000000000000"},
        {val(i8(-128)), "-128"},
        {val(~u64(0)), "18446744073709551615"},
        {val(std::numeric_limits<i64>::min()), "-9223372036854775808"},
        {val(), ""},
        {val(nan), "nan"},
        {val(-std::numeric_limits<double>::infinity()), "-inf"},
        {at({2024, 3, 1}, {12, 0, 0, 250'000'000}), "2024-03-01 12:00:00.25"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(val::as_str(c.v), c.text);
        EXPECT_EQ(val::str_length(c.v), val::as_str(c.v).length) << c.text;
    }
    for (const double edge : {0.0, 1.0, 10.0, 1000.0, 1e14, 1e15, 1e16, 1e22}) {
        for (const double d : {edge, std::nextafter(edge, -1.0), std::nextafter(edge, 1e300)}) {
            for (const val& v : {val(d), val(-d), val(float(d))})
                EXPECT_EQ(val::str_length(v), val::as_str(v).length) << d;
        }
    }
    EXPECT_EQ(val::as_str(val(-std::numeric_limits<float>::max())).length, 49u);
    EXPECT_EQ(val::as_str(val(-std::numeric_limits<double>::max())).length, 328u);
}

TEST(val, sql_literals_read_back) {
    struct {
        val v;
        const char* text;
    } cases[] = {
        {val(std::numeric_limits<i64>::min()), "-9223372036854775808u8"},
        {val(u8(200)), "200u1"},
        {val(2.25), "2.25000000000000000d"},
        {val(1e-300), "1e-300d"},
        {val(0.001f), "0.001000000f"},
        {val(1.17549435e-38f), "1.1754944e-38f"},
        {val(nan), "abs(1e999d - 1e999d)"},
        {val(-nan), "-abs(1e999d - 1e999d)"},
        {val(-std::numeric_limits<float>::infinity()), "-1e999f"},
        {str(""), "\"\""},
        {str("a\tb\xC3\xA9"), "\"a\tb\xC3\xA9\""},
        {str("a\"b"), "\"\\x61\\x22\\x62\""},
        {str("a\xC3"), "\"\\x61\\xc3\""},  // truncated within a character
        {str("\xF3\xA0\x80\x81"), "\"\xF3\xA0\x80\x81\""},
        {on(2024, 3, 1), "\"2024-03-01\""},
        {on(28277, 1, 18), "\"28277-01-18\""},
        {on(1900, 2, 29), "\"1900-03-01\""},
        {val(), ""},
    };
    for (auto& c : cases) EXPECT_EQ(val::format_str(c.v), c.text);

    text_room room;
    std::mt19937_64 random(1);
    for (int i = 0; i < 100'000; ++i) {
        const double d = static_cast<double>(random()) * 0x1p-64 * std::pow(10, i % 5 - 3);
        const xstring_view text = val::exact_str(val(d), room);
        ASSERT_EQ(std::stod(std::string(text.data, text.length)), d);
    }
}

TEST(val, quoted_names) {
    struct {
        const char* name;
        const char* quoted;
    } cases[] = {
        {"abc_1", "abc_1"},     {"1abc", "[1abc]"},         {"a b", "[a b]"},    {"", ""},
        {"a[", "[\\x61\\x5b]"}, {"\xC3\xA9", "[\xC3\xA9]"}, {"\xC3", "[\\xc3]"},
    };
    for (auto& c : cases) EXPECT_EQ(normal_name(c.name), c.quoted);
}

}  // namespace
}  // namespace vor::db::disk
