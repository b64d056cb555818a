#include "db/date.h"

#include <ctime>
#include <limits>

using vor::adt::string::xstring;

namespace vor {

namespace {

constexpr u8 month_days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
constexpr u16 days_before_month[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};

// At least width digits.
char* write_number(char* out, u32 v, u32 width) {
    char digits[10];
    u32 n = 0;
    for (; v != 0 || n < width; v /= 10) digits[n++] = static_cast<char>('0' + v % 10);
    while (n) *out++ = digits[--n];
    return out;
}

bool read_digits(const char*& s, u32 count, u32& out) {
    out = 0;
    for (; count; --count, ++s) {
        if (*s < '0' || *s > '9') return false;
        out = out * 10 + static_cast<u32>(*s - '0');
    }
    return true;
}

template <class T>
xstring text_of(const T& v) {
    char text[max_date_time_text];
    return xstring(text, static_cast<u64>(v.write_to(text) - text));
}

}  // namespace

const i32 current_tz = [] {
    tzset();
    return static_cast<i32>(-timezone);
}();

date date::current_date() {
    return date_time::now().date;
}

date_time date_time::now() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    return {{static_cast<u16>(local.tm_year + 1900), static_cast<u8>(local.tm_mon + 1),
             static_cast<u8>(local.tm_mday)},
            {static_cast<u8>(local.tm_hour), static_cast<u8>(local.tm_min),
             static_cast<u8>(local.tm_sec), static_cast<u32>(now.tv_nsec)}};
}

char* date::write_to(char* out) const {
    out = write_number(out, year, 4);
    *out++ = '-';
    out = write_number(out, month, 2);
    *out++ = '-';
    return write_number(out, day, 2);
}

char* time::write_to(char* out) const {
    out = write_number(out, hour, 2);
    *out++ = ':';
    out = write_number(out, minute, 2);
    *out++ = ':';
    out = write_number(out, second, 2);
    if (nanosecond == 0) return out;
    *out++ = '.';
    out = write_number(out, nanosecond, 9);
    while (out[-1] == '0') --out;
    return out;
}

char* date_time::write_to(char* out) const {
    out = date.write_to(out);
    *out++ = ' ';
    return time.write_to(out);
}

xstring date::as_str() const {
    return text_of(*this);
}
xstring time::as_str() const {
    return text_of(*this);
}
xstring date_time::as_str() const {
    return text_of(*this);
}

const char* read_date(const char* s, const char* end, date& out) {
    if (end - s < 10) return nullptr;
    u32 year, month, day, digit;
    if (!read_digits(s, 4, year)) return nullptr;
    if (*s != '-') {
        if (end - s < 7 || year < 1000 || !read_digits(s, 1, digit)) return nullptr;
        year = year * 10 + digit;
        if (year > std::numeric_limits<u16>::max()) return nullptr;
    }
    if (*s++ != '-' || !read_digits(s, 2, month)) return nullptr;
    if (*s++ != '-' || !read_digits(s, 2, day)) return nullptr;
    const bool zero = (year | month | day) == 0;
    if (!zero && (day < 1 || day > days_of_month(year, month))) return nullptr;
    out = {static_cast<u16>(year), static_cast<u8>(month), static_cast<u8>(day)};
    return s;
}

const char* read_time(const char* s, const char* end, time& out) {
    if (end - s < 8) return nullptr;
    u32 hour = 0, minute, second;
    const u32 digits = s[2] == ':' ? 2 : 3;
    if (end - s < 6 + digits || !read_digits(s, digits, hour)) return nullptr;
    if (*s++ != ':' || !read_digits(s, 2, minute)) return nullptr;
    if (*s++ != ':' || !read_digits(s, 2, second)) return nullptr;
    if (hour > std::numeric_limits<u8>::max() || minute > 59 || second > 59) return nullptr;

    u32 nanos = 0;
    const auto at_digit = [&] { return s < end && *s >= '0' && *s <= '9'; };
    if (end - s > 1 && *s == '.' && s[1] >= '0' && s[1] <= '9') {
        ++s;
        for (u32 unit = nanos_of_second / 10; unit && at_digit(); ++s, unit /= 10)
            nanos += static_cast<u32>(*s - '0') * unit;
        while (s < end && *s == '0') ++s;
    }
    out = {static_cast<u8>(hour), static_cast<u8>(minute), static_cast<u8>(second), nanos};
    return s;
}

const char* read_date_time(const char* s, const char* end, date_time& out) {
    s = read_date(s, end, out.date);
    s = s && s < end ? read_time(s + 1, end, out.time) : nullptr;
    return out.time.hour < 24 ? s : nullptr;
}

i64 date_time::operator-(const date_time& b) const {
    const i64 days = i64{days_from_0(date)} - i64{days_from_0(b.date)};
    const i64 nanos = nanos_of(time) - nanos_of(b.time);
    return static_cast<i64>(static_cast<u64>(days) * nanos_of_day + static_cast<u64>(nanos));
}

u8 days_of_month(u32 year, u32 month) {
    if (month < 1 || month > 12) return 0;
    return static_cast<u8>(month_days[month - 1] + (month == 2 && is_leap_year(year)));
}

u32 days_from_0(u32 year, u32 month, u32 day) {
    const u32 leap_years = (year + 3) / 4 - (year + 99) / 100 + (year + 399) / 400;
    const u32 days = year * 365 + leap_years + day;
    if (month < 1 || month > 12) return days;
    return days + days_before_month[month - 1] + (month > 2 && is_leap_year(year));
}

date days2ymd(u32 days) {
    // Years counted from March have their leap day at the end, and every five months have 153 days.
    const i64 from_march = i64{days} - days_from_0(0, 3, 1);
    const i64 cycle = (from_march + 146'097) / 146'097 - 1;  // rounds down: from_march >= -61
    const i64 in_cycle = from_march - cycle * 146'097;
    const i64 year = (in_cycle - in_cycle / 1460 + in_cycle / 36'524 - in_cycle / 146'096) / 365;
    const i64 in_year = in_cycle - (year * 365 + year / 4 - year / 100);
    const i64 march_month = (5 * in_year + 2) / 153;
    const i64 month = march_month < 10 ? march_month + 3 : march_month - 9;
    return {static_cast<u16>(cycle * 400 + year + (month <= 2)), static_cast<u8>(month),
            static_cast<u8>(in_year - (153 * march_month + 2) / 5 + 1)};
}

time time_of_nanos(u64 nanos) {
    const u64 seconds = nanos / nanos_of_second;
    return {static_cast<u8>(seconds / 3600), static_cast<u8>(seconds / 60 % 60),
            static_cast<u8>(seconds % 60), static_cast<u32>(nanos % nanos_of_second)};
}

}  // namespace vor
