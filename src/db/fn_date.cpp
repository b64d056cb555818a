// Built-in functions on dates, times and datetimes. Texts are converted first.

#include "db/fn_kernels.h"
#include "db/val_number.h"

namespace vor::db::disk {

using namespace kind;

namespace {

constexpr const char* wd_name[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                   "Friday", "Saturday", "Sunday"};
constexpr const char* wd_zh_name[] = {"星期一", "星期二", "星期三", "星期四",
                                      "星期五", "星期六", "星期日"};

// Kinds of the arguments.
bool calendar(val_info v) {
    return v.is_string() || v.is_temporal();
}
bool dated(val_info v) {
    return calendar(v) && v.type != kind_time;
}
bool timed(val_info v) {
    return calendar(v) && v.type != kind_date;
}
bool both(val_info v) {
    return dated(v) && timed(v);
}

// The time of day, also of a text that begins with a date.
val time_in(const val& v) {
    const val t = val::val_x2time(v);
    return t.is_null() ? val::val_x2time(val::val_x2datetime(v)) : t;
}

bool is_datetime(const val& v) {
    return v.info().type == kind_datetime;
}

}  // namespace

bool col::eval_fn_x2date(col& out, const fn_args& args) {
    return takes(args, {calendar}, "x2date.") && per_row<1>(out, args, val::val_x2date);
}

bool col::eval_fn_x2time(col& out, const fn_args& args) {
    return takes(args, {calendar}, "x2time.") && per_row<1>(out, args, val::val_x2time);
}

bool col::eval_fn_x2datetime(col& out, const fn_args& args) {
    return takes(args, {calendar}, "x2datetime.") && per_row<1>(out, args, val::val_x2datetime);
}

// --- parts and facts of one value v, read as a T; NULL for a text that isn't one ---

#define VOR_PART_OF(name, message, kind, T, read, result)                               \
    bool col::eval_fn_##name(col& out, const fn_args& args) {                           \
        return takes(args, {kind}, message) && per_row<1>(out, args, [](const val& v) { \
                   const val known = read(v);                                           \
                   const T t(known);                                                    \
                   return known.is_null() ? val() : val(result);                        \
               });                                                                      \
    }
VOR_PART_OF(year_of, "year_of", dated, vor::date, val::val_x2date, u16(t.year))
VOR_PART_OF(month_of, "mouth_of", dated, vor::date, val::val_x2date, u8(t.month))
VOR_PART_OF(day_of, "day_of", dated, vor::date, val::val_x2date, u8(t.day))
VOR_PART_OF(hour_of, "hour_of", timed, vor::time, time_in, u8(t.hour))
VOR_PART_OF(minute_of, "minute_of", timed, vor::time, time_in, u8(t.minute))
VOR_PART_OF(second_of, "second_of", timed, vor::time, time_in, u8(t.second))
VOR_PART_OF(nanosec_of, "nanosec_of", timed, vor::time, time_in, u32(t.nanosecond))
VOR_PART_OF(date_of, "date_of", both, vor::date_time, val::val_x2datetime, vor::date(t.date))
VOR_PART_OF(time_of, "time_of", both, vor::date_time, val::val_x2datetime, vor::time(t.time))
VOR_PART_OF(is_leap, "is_leap", dated, vor::date, val::val_x2date, u8(is_leap_year(t.year)))
#undef VOR_PART_OF

namespace {

// NULL for what isn't a day of the calendar, such as the zero date.
template <class F>
bool per_day(col& out, const fn_args& args, const char* name, F f) {
    return takes(args, {dated}, name) && per_row<1>(out, args, [f](const val& v) {
               const vor::date d(val::val_x2date(v));
               return days_of_month(d.year, d.month) ? val(f(d)) : val();
           });
}

}  // namespace

bool col::eval_fn_last_day(col& out, const fn_args& args) {
    return per_day(out, args, "last_day",
                   [](const vor::date& d) { return days_of_month(d.year, d.month); });
}

bool col::eval_fn_weekday(col& out, const fn_args& args) {
    return per_day(out, args, "weekday",
                   [](const vor::date& d) { return weekday_of(days_from_0(d)); });
}

bool col::eval_fn_weekday_name(col& out, const fn_args& args) {
    return per_day(out, args, "weekday_name", [](const vor::date& d) {
        return val::fs_from_str(wd_name[weekday_of(days_from_0(d))]);
    });
}

bool col::eval_fn_weekday_cname(col& out, const fn_args& args) {
    return per_day(out, args, "weekday_cname", [](const vor::date& d) {
        return val::fs_from_str(wd_zh_name[weekday_of(days_from_0(d))]);
    });
}

// --- differences ---

namespace {

// Both arguments must be of the same kind; texts of any length are.
bool takes_pair(const fn_args& args, fn_kind kind, const char* name) {
    if (!takes(args, {kind, kind}, name)) return false;
    const val_info a = args[0].kind(), b = args[1].kind();
    return !a.is_valid() || !b.is_valid() || a.type == b.type || wrong_kind(name);
}

// Whole days, towards zero. The nanoseconds between two datetimes can exceed 64 bits.
val day_diff(const val& a, const val& b) {
    if (!is_datetime(a) || !is_datetime(b))
        return val::val_minus(val::val_x2date(a), val::val_x2date(b));
    const vor::date_time x(a), y(b);
    const i64 days = i64{days_from_0(x.date)} - i64{days_from_0(y.date)};
    const i64 rest = nanos_of(x.time) - nanos_of(y.time);
    return val(days + (days > 0 && rest < 0 ? -1 : days < 0 && rest > 0 ? 1 : 0));
}

val nanosec_diff(const val& a, const val& b) {
    if (is_datetime(a)) return val::val_minus(a, b);
    return val::val_minus(val::val_x2time(a), val::val_x2time(b));
}

}  // namespace

bool col::eval_fn_day_diff(col& out, const fn_args& args) {
    return takes_pair(args, dated, "day_diff") && per_row<2>(out, args, day_diff);
}

bool col::eval_fn_nanosec_diff(col& out, const fn_args& args) {
    return takes_pair(args, timed, "nanosec_diff") && per_row<2>(out, args, nanosec_diff);
}

// --- moving by days or nanoseconds; sign is 1 or -1 ---

namespace {

// False when the result is outside the calendar.
bool move(vor::date& d, wide days) {
    if (days == 0) return true;
    const wide day = days_from_0(d) + days;
    if (days_of_month(d.year, d.month) == 0 || day < 1 || day > days_of_calendar) return false;
    d = days2ymd(static_cast<u32>(day));
    return true;
}

template <int sign>
val move_days(const val& v, const val& n) {
    if (!n.info().is_integer()) return val();
    const wide days = sign * integer_of(n);
    if (is_datetime(v)) {
        vor::date_time at(v);
        return move(at.date, days) ? val(at) : val();
    }
    const val known = val::val_x2date(v);
    vor::date d(known);
    return !known.is_null() && move(d, days) ? val(d) : val();
}

// A time of day may pass midnight, up to hour 255; results outside of that are taken modulo a day.
template <int sign>
val move_nanos(const val& v, const val& n) {
    constexpr wide day = nanos_of_day;
    const val from = val::val_x2time(v);
    if (from.is_null() || !n.info().is_integer()) return val();
    const wide nanos = nanos_of(vor::time(from)) + sign * integer_of(n);
    const wide days = nanos >= 0 ? nanos / day : -((day - 1 - nanos) / day);
    const vor::time rest = time_of_nanos(static_cast<u64>(nanos - days * day));
    if (is_datetime(v)) {
        vor::date_time at(v);
        at.time = rest;
        return move(at.date, days) ? val(at) : val();
    }
    const bool counts_on = nanos >= 0 && nanos < 256 * 3600 * wide{nanos_of_second};
    return val(counts_on ? time_of_nanos(static_cast<u64>(nanos)) : rest);
}

}  // namespace

bool col::eval_fn_add_day(col& out, const fn_args& args) {
    return takes(args, {dated, integer}, "add_day") && per_row<2>(out, args, move_days<1>);
}

bool col::eval_fn_sub_day(col& out, const fn_args& args) {
    return takes(args, {dated, integer}, "sub_day") && per_row<2>(out, args, move_days<-1>);
}

bool col::eval_fn_add_nanosec(col& out, const fn_args& args) {
    return takes(args, {timed, integer}, "add_nanosec") && per_row<2>(out, args, move_nanos<1>);
}

bool col::eval_fn_sub_nanosec(col& out, const fn_args& args) {
    return takes(args, {timed, integer}, "sub_nanosec") && per_row<2>(out, args, move_nanos<-1>);
}

// --- the clock ---

bool col::eval_fn_date(col& out, const fn_args& args) {
    return args.size == 0 && one_row(out, val(vor::date::current_date()));
}

bool col::eval_fn_time(col& out, const fn_args& args) {
    return args.size == 0 && one_row(out, val(vor::time(vor::date_time::now().time)));
}

bool col::eval_fn_now(col& out, const fn_args& args) {
    return args.size == 0 && one_row(out, val(vor::date_time::now()));
}

}  // namespace vor::db::disk
