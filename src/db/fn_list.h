// Names of the built-in SQL functions. Each is a static member eval_fn_NAME of dataset::col
// (db/dataset.h); the three of VOR_ENGINE_FN_LIST look at the selected rows, so the SQL engine
// evaluates them itself.

#pragma once

// clang-format off

// Functions of <cmath>.
#define VOR_MATH_FN_LIST(X)                                                                        \
    X(ceil) X(floor) X(round) X(sqrt) X(exp) X(log) X(log2) X(log10) X(log1p)                      \
    X(sin) X(cos) X(tan) X(asin) X(acos) X(atan)

// Functions whose result for a row depends on that row alone, and which refuse types but never
// values: what a select finds with them in its first rows holds whatever the other rows contain.
#define VOR_ROW_FN_LIST(X)                                                                         \
    /* numbers */                                                                                  \
    X(abs) VOR_MATH_FN_LIST(X) X(pow)                                                              \
    X(x2i08) X(x2i16) X(x2i32) X(x2i64) X(x2u08) X(x2u16) X(x2u32) X(x2u64) X(x2flt) X(x2dbl)      \
    /* texts */                                                                                    \
    X(x2str04) X(x2str08) X(x2str16) X(x2str32) X(x2str64) X(x2str128) X(x2str256)                 \
    X(raw2hex) X(concat) X(length) X(contain) X(starts) X(ends)                                    \
    X(find_first) X(find_last) X(find_first_of) X(find_last_of)                                    \
    X(trim_l) X(trim_r) X(trim) X(lcase) X(ucase) X(substr) X(hash_passwd)                         \
    /* dates and times */                                                                          \
    X(x2date) X(x2time) X(x2datetime) X(day_diff) X(nanosec_diff)                                  \
    X(year_of) X(month_of) X(day_of) X(hour_of) X(minute_of) X(second_of) X(nanosec_of)            \
    X(date_of) X(time_of) X(is_leap) X(last_day) X(weekday) X(weekday_name) X(weekday_cname)       \
    X(add_day) X(sub_day) X(add_nanosec) X(sub_nanosec)

#define VOR_FN_LIST(X)                                                                             \
    VOR_ROW_FN_LIST(X)                                                                             \
    /* texts */                                                                                    \
    X(hex2raw) X(all_case) X(replace) X(fuzzy_match) X(reg_match)                                  \
    /* whole columns */                                                                            \
    X(count) X(sum) X(product) X(min) X(max) X(avg) X(var) X(stddev) X(count_unique)               \
    X(first) X(last) X(unique) X(sort) X(min_k) X(max_k) X(nth) X(first_k) X(last_k) X(range)      \
    /* columns of their own */                                                                     \
    X(pi) X(e) X(seq) X(rand) X(constants) X(date) X(time) X(now)

#define VOR_ENGINE_FN_LIST(X) X(row_id) X(id) X(now_id)
// clang-format on
