#include "db/fn_case.h"

using namespace vor::db::disk;

namespace {

val day(const char* text) {
    return val::val_x2date(str(text));
}
val hour(const char* text) {
    return val::val_x2time(str(text));
}
val moment(const char* text) {
    return val::val_x2datetime(str(text));
}
dataset::col one(const val& v) {
    return column({v});
}

const char* const leap_day = "2024-02-29";
const i64 two_hours = 7200 * vor::nanos_of_second;

}  // namespace

TEST(fn_date, conversions_and_parts) {
    const val evening = moment("2024-02-29 23:58:59.5");
    const fn_case cases[] = {
        {"x2date",
         {column({str(leap_day), str("2023-02-29"), evening})},
         "date:2024-02-29 NULL date:2024-02-29"},
        {"x2date", {one(val(1))}, nullptr, "unsupport type in function x2date.\n"},
        {"x2time", {one(evening)}, "time:23:58:59.5"},
        {"x2datetime", {one(day(leap_day))}, "datetime:2024-02-29 00:00:00"},
        {"year_of", {column({day(leap_day), val()})}, "u16:2024 NULL"},
        {"month_of", {one(str(leap_day))}, "u08:2"},
        {"month_of", {one(val(1))}, nullptr, "unsupport type in function mouth_of\n"},
        {"day_of", {one(evening)}, "u08:29"},
        {"hour_of", {column({val(), evening, str("2024-01-02 10:20:30")})}, "NULL u08:23 u08:10"},
        {"hour_of", {one(day(leap_day))}, nullptr, "unsupport type in function hour_of\n"},
        {"minute_of", {one(hour("12:34:56"))}, "u08:34"},
        {"second_of", {one(str("12:34:56"))}, "u08:56"},
        {"nanosec_of", {one(evening)}, "u32:500000000"},
        {"date_of", {one(evening)}, "date:2024-02-29"},
        {"date_of", {one(day(leap_day))}, nullptr, "unsupport type in function date_of\n"},
        {"time_of", {column({evening, str("no time")})}, "time:23:58:59.5 NULL"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn_date, calendar) {
    const dataset::col days = column({day("2024-01-01"), day("1900-02-01"), day("2000-02-27"),
                                      str("no date"), day("0000-00-00")});
    const fn_case cases[] = {
        {"is_leap", {days}, "u08:1 u08:0 u08:1 NULL u08:1"},
        {"last_day", {days}, "u08:31 u08:28 u08:29 NULL NULL"},
        {"weekday", {days}, "u08:0 u08:3 u08:6 NULL NULL"},
        {"weekday_name", {days}, "string256:Monday string256:Thursday string256:Sunday NULL NULL"},
        {"weekday_cname", {one(day("2024-01-01"))}, "string256:星期一"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn_date, differences) {
    const fn_case cases[] = {
        {"day_diff", {one(day("2024-03-01")), one(day("2024-02-01"))}, "i32:29"},
        {"day_diff", {one(str("2024-02-01")), one(str("2024-03-01"))}, "i32:-29"},
        {"day_diff",
         {column({moment("2024-03-01 12:00:00"), moment("2024-02-01 12:00:00"),
                  moment("2024-02-02 11:00:00"), moment("2024-01-31 13:00:00"),
                  moment("2024-01-31 11:00:00"), val()}),
          one(moment("2024-02-01 12:00:00"))},
         "i64:29 i64:0 i64:0 i64:0 i64:-1 NULL"},
        {"day_diff",
         {one(moment("9999-12-31 00:00:00")), one(moment("0000-00-00 00:00:00"))},
         "i64:3652425"},
        {"day_diff",
         {one(day(leap_day)), one(moment("2024-02-29 00:00:00"))},
         nullptr,
         "unsupport type in function day_diff\n"},
        {"nanosec_diff", {one(hour("00:00:01")), one(hour("00:00:00.5"))}, "i64:500000000"},
        {"nanosec_diff",
         {one(moment("2024-03-01 00:00:00")), one(moment("2024-02-29 00:00:00"))},
         "i64:86400000000000"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn_date, moves) {
    const val new_year = moment("2024-12-31 23:59:59.5");
    const fn_case cases[] = {
        {"add_day",
         {one(day("2024-02-28")), column({val(2), val(0), val(-1)})},
         "date:2024-03-01 date:2024-02-28 date:2024-02-27"},
        {"sub_day",
         {one(str("2024-03-01")), column({val(1), val(-1)})},
         "date:2024-02-29 date:2024-03-02"},
        {"add_day", {one(new_year), one(val(1u))}, "datetime:2025-01-01 23:59:59.5"},
        // No result lies outside the calendar.
        {"add_day",
         {one(day("9999-12-31")), column({val(1), val(u64{1} << 32), val(-3'652'424)})},
         "NULL NULL date:0000-01-01"},
        {"sub_day", {column({day("0000-01-01"), day("0000-00-00")}), one(val(1))}, "NULL NULL"},
        {"add_day", {one(moment("9999-12-31 12:00:00")), one(val(1))}, "NULL"},
        {"add_nanosec",
         {one(moment("9999-12-31 23:59:59")), column({val(1), val(~u64{0})})},
         "datetime:9999-12-31 23:59:59.000000001 NULL"},
        {"add_day",
         {one(day(leap_day)), one(val(1.0))},
         nullptr,
         "unsupport type in function add_day\n"},
        {"add_nanosec",
         {one(hour("23:00:00")), column({val(two_hours), val(-two_hours)})},
         "time:25:00:00 time:21:00:00"},
        {"sub_nanosec",
         {one(hour("01:00:00")), column({val(two_hours), val(INT64_MIN)})},
         "time:23:00:00 time:00:47:16.854775808"},
        {"add_nanosec",
         {one(new_year), column({val(500'000'000), val(-two_hours), val(0)})},
         "datetime:2025-01-01 00:00:00 datetime:2024-12-31 21:59:59.5 "
         "datetime:2024-12-31 23:59:59.5"},
        {"sub_nanosec",
         {one(moment("2024-03-01 00:00:00")), column({val(1), val(vor::nanos_of_day)})},
         "datetime:2024-02-29 23:59:59.999999999 datetime:2024-02-29 00:00:00"},
    };
    for (const fn_case& c : cases) check(c);
}

TEST(fn_date, clock) {
    const vor::adt::vector<dataset::col> no_args;
    dataset::col before, now, after, time;
    ASSERT_TRUE(dataset::col::eval_fn_now(before, no_args));
    ASSERT_TRUE(dataset::col::eval_fn_now(now, no_args));
    ASSERT_TRUE(dataset::col::eval_fn_time(time, no_args));
    ASSERT_TRUE(dataset::col::eval_fn_now(after, no_args));
    EXPECT_FALSE(now.values[0] < before.values[0]);

    check({"date", {one(val(1))}, nullptr});
    check({"now", {one(val(1))}, nullptr});
}

// In a time zone that is two hours ahead all year and calls this daylight saving.
TEST(fn_date, clock_in_summer_time) {
    const char* const before = getenv("TZ");
    const std::string place = before ? before : "";
    setenv("TZ", "WIN0SUM-2,0/0,J365/25", 1);
    tzset();
    const vor::date_time now = vor::date_time::now();
    const std::time_t seconds = std::time(nullptr) + 2 * 3600;
    before ? setenv("TZ", place.c_str(), 1) : unsetenv("TZ");
    tzset();

    std::tm there;
    gmtime_r(&seconds, &there);
    const vor::date_time expected{
        {u16(there.tm_year + 1900), u8(there.tm_mon + 1), u8(there.tm_mday)},
        {u8(there.tm_hour), u8(there.tm_min), u8(there.tm_sec), 0}};
    EXPECT_LT(std::abs(now - expected), 5 * vor::nanos_of_second);
}
