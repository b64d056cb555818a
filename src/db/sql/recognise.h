// Tokens of SQL text that are matched by hand instead of by their grammar rules
// (db/sql/grammar.cpp). Each returns the end of the token that begins at a position, or null after
// noting where it failed.

#pragma once

namespace vor::db::sql {

const char* eval_uint_bin(const char* at, const char* end);    // 0b101
const char* eval_uint_hex(const char* at, const char* end);    // 0x1F
const char* eval_uint_dec(const char* at, const char* end);    // 42
const char* eval_raw_string(const char* at, const char* end);  // "xy(any text)xy"
const char* eval_fn_name(const char* at, const char* end);     // the longest built-in name
const char* eval_comment(const char* at, const char* end);     // #, // and /* nested */

}  // namespace vor::db::sql
