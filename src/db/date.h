// date, time and date_time: the calendar types of columns, and day numbers.
//
// The bytes of each type are what columns store:
//
//   date         u16 year | u8 month (1 to 12) | u8 day (1 to 31)
//   time         u8 hour | u8 minute | u8 second | u32 nanosecond, unaligned
//   date_time    date, then time
//
// A day number counts the days of the proleptic Gregorian calendar; day 1 is 0000-01-01. Year 0 is
// a leap year; the last year is 9999.

#pragma once

#include "adt/order.h"
#include "adt/types.h"
#include "adt/xstring.h"

namespace vor {

constexpr i64 nanos_of_second = 1'000'000'000;
constexpr i64 nanos_of_day = 86'400 * nanos_of_second;

constexpr u32 days_of_calendar = 3'652'425;  // the number of 9999-12-31

constexpr u64 max_date_time_text = 40;  // room for every text form below

#pragma pack(push, 1)

// Existing rows get the defaults of date and time in a new column, so stored files hold them. A
// lookup that finds no row returns them, too.
struct date {
    u16 year = 2020;
    u8 month = 10;
    u8 day = 16;

    constexpr bool operator==(const date& b) const { return key() == b.key(); }
    // Sorts like the date.
    constexpr u32 key() const { return u32{year} << 16 | u32{month} << 8 | day; }

    static date current_date();           // the date of date_time::now
    adt::string::xstring as_str() const;  // 2024-03-01
    char* write_to(char* out) const;      // the same text; returns its end
};

struct time {
    u8 hour = 17;
    u8 minute = 34;
    u8 second = 36;
    u32 nanosecond = 0;

    constexpr bool operator==(const time& b) const { return key() == b.key(); }
    // Sorts like the time.
    constexpr u64 key() const {
        return u64{hour} << 48 | u64{minute} << 40 | u64{second} << 32 | nanosecond;
    }

    adt::string::xstring as_str() const;  // 07:05:09 or 12:00:00.25
    char* write_to(char* out) const;      // the same text; returns its end
};

// All fields of a new date_time are 0, unlike those of its parts.
struct date_time {
    vor::date date{0, 0, 0};
    vor::time time{0, 0, 0, 0};

    constexpr bool operator==(const date_time& b) const { return date == b.date && time == b.time; }
    constexpr bool operator<(const date_time& b) const {
        return date == b.date ? time.key() < b.time.key() : date.key() < b.date.key();
    }
    constexpr bool operator>(const date_time& b) const { return b < *this; }
    // Nanoseconds from b to this. Wraps beyond 292 years.
    i64 operator-(const date_time& b) const;

    static date_time now();  // in local time, daylight saving applied

    adt::string::xstring as_str() const;  // 2024-03-01 12:00:00.25
    char* write_to(char* out) const;      // the same text; returns its end
};

#pragma pack(pop)

static_assert(sizeof(date) == 4 && sizeof(time) == 7 && sizeof(date_time) == 11);

// Parse the texts that the types write. They return the end of the value, or null when none begins
// at s. Text after the value is left to the caller.
//
// 0000-00-00 is the zero date, which new datetimes and empty cells of CSV files hold. Years beyond
// the calendar have five digits.
const char* read_date(const char* s, const char* end, date& out);
// Hours go up to 255, which add_nanosec can reach. In a fraction, only zeros may follow the ninth
// digit.
const char* read_time(const char* s, const char* end, time& out);
// Any byte may separate the two.
const char* read_date_time(const char* s, const char* end, date_time& out);

constexpr bool is_leap_year(u32 year) {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

// Days of a month; 0 for a month that doesn't exist.
u8 days_of_month(u32 year, u32 month);

// A month outside 1 to 12 adds no days.
u32 days_from_0(u32 year, u32 month, u32 day);
inline u32 days_from_0(const date& d) {
    return days_from_0(d.year, d.month, d.day);
}

// The inverse, exact for every day of the years 0 to 9999.
date days2ymd(u32 days);

// 0 is Monday.
constexpr u8 weekday_of(u32 days) {
    return static_cast<u8>((u64{days} + 4) % 7);
}

// Nanoseconds since midnight, and back. An hour above 23 is kept.
constexpr i64 nanos_of(const time& t) {
    return (t.hour * 3600 + t.minute * 60 + t.second) * nanos_of_second + t.nanosecond;
}
time time_of_nanos(u64 nanos);

// Seconds that local standard time is ahead of UTC, read when the program starts.
extern const i32 current_tz;

}  // namespace vor

namespace vor::adt {

template <>
struct order<date> {
    static i64 cmp(const date& a, const date& b) { return order<u32>::cmp(a.key(), b.key()); }
};

template <>
struct order<time> {
    static i64 cmp(const time& a, const time& b) { return order<u64>::cmp(a.key(), b.key()); }
};

template <>
struct order<date_time> {
    static i64 cmp(const date_time& a, const date_time& b) { return (a > b) - (a < b); }
};

}  // namespace vor::adt
