// What names and literals of a statement stand for.
//
//   5  0x1f  0b101        u64; the suffixes u1, u2, u4 and u8 give an integer of that many bytes
//   1.5  2e3  1.5f        double; float
//   true  'x'             u8 1; a text of one character
//   "ab" "c"  @"(raw)"    texts; pieces side by side are one text
//   name  [any name]      table and column names
//
// Escapes in texts and in [ ]: \" \' \\ \a \b \f \n \r \t \v, \x41 (a byte), \u00e9 and \U0001f600
// (a character, as UTF-8).

#pragma once

#include "adt/xstring.h"
#include "db/sql/tree.h"
#include "db/val.h"

namespace vor::db::sql {

using adt::string::xstring;
using adt::string::xstring_view;

// A text with its escapes replaced.
xstring from_bs(const xstring_view& text);

// The name in a node that names a field or a table: table_name, field_name, field.
xstring fot_name(const node& name);

// The text of a string node.
xstring eval_str(const node& string);

// The value of a constant node. NULL for an integer of 2^64 or more and a text of more than 256
// bytes: a statement with one is refused.
disk::val eval_constant(const node& constant);

// The number in a uint_dec, uint_hex or uint_bin node. Returns false for 2^64 or more.
bool magnitude(const node& number, u64& value);

// The number in a uint_dec node, for positions and counts. Larger ones become 2^64 - 1.
u64 eval_count(const node& digits);

// Which rows "first 10", "last 10", "nth 5" or "range 5 8" leaves, in a where or after a select.
// They count from 0, and `to` is excluded: "range 5 8" is {4, 8}.
struct positions {
    u64 from, to;
};
positions positions_of(const node& range, u64 rows);

}  // namespace vor::db::sql
