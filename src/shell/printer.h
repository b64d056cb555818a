// Prints a result set as a text table whose columns line up on a terminal:
//
//   |-id-|-name--|
//   | 1  | bob   |
//
// All front ends print with it. They differ in how they count the terminal columns of a text.

#pragma once

#include "db/dataset.h"

namespace vor::shell {

// The terminal columns of a text.
using width_of_fn = u64 (*)(const char* text, u64 length);

// The local shell's count: two columns for every character outside ASCII, none for control
// characters, and nothing after the first malformed byte.
u64 width_of_local(const char* text, u64 length);

// The network clients' count: two columns for Chinese characters only, one for a control character
// and one for a malformed byte, after which it stops.
u64 width_of_client(const char* text, u64 length);

// To standard output. The set must have at least one column.
void write_table(const db::disk::dataset& set, width_of_fn width_of);

// The same, flushed. Leaves standard output unbuffered.
void print_table(const db::disk::dataset& set, width_of_fn width_of);

}  // namespace vor::shell
