// What the built-in functions have in common: how they check their arguments and how they fill
// their result. A function is a line or two on top of it:
//
//   bool col::eval_fn_length(col& out, const fn_args& args) {
//       return takes(args, {text}, "length") &&
//              per_row<1>(out, args, [](const val& s) { return val(s.text().length); });
//   }

#pragma once

#include <initializer_list>
#include <utility>

#include "db/dataset.h"

namespace vor::db::disk {

using col = dataset::col;
using fn_args = adt::vector<col>;

// Most rows that a function makes from a number or a short text: seq, rand, constants, all_case.
constexpr u64 max_generated_rows = u64{1} << 24;

bool too_many_rows();  // prints a message; false

// Kinds of an argument (col::kind).
using fn_kind = bool (*)(val_info);
namespace kind {
inline bool any(val_info) {
    return true;
}
inline bool text(val_info v) {
    return v.is_string();
}
inline bool integer(val_info v) {
    return v.is_integer();
}
inline bool number(val_info v) {
    return v.is_numeric();
}
inline bool count(val_info v) {  // of rows, or a position: only the first value is used
    return v.is_unsigned();
}
}  // namespace kind

// Prints that the function doesn't take these kinds; false.
bool wrong_kind(const char* name);

// A column of NULLs is of every kind but count.
bool is_kind(const col& arg, fn_kind kind);

// True when there is one argument for each kind, none is empty and all are of their kind. A wrong
// kind prints a message with that name. New functions need none: the SQL engine then says that the
// function doesn't take these arguments.
bool takes(const fn_args& args, std::initializer_list<fn_kind> kinds, const char* name = nullptr);

// One row for each row of the longest argument: f gets a value of each of the N arguments. Where
// one of them is NULL, so is the result.
template <u64 N, class F>
bool per_row(col& out, const fn_args& args, F f) {
    u64 n = 0;
    for (u64 k = 0; k < N; ++k) n = args[k].rows() > n ? args[k].rows() : n;
    out.resize(n);
    for (u64 i = 0; i < n; ++i) {
        out.ids[i] = dataset::no_row;
        out.values[i] = [&]<u64... K>(std::integer_sequence<u64, K...>) {
            return (args[K].val_at(i).is_null() || ...) ? val() : f(args[K].val_at(i)...);
        }
        (std::make_integer_sequence<u64, N>());
    }
    return true;
}

// A single computed value.
bool one_row(col& out, val value);

}  // namespace vor::db::disk
