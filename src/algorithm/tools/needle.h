// What the functions of this folder search for, and how: single positions, and ranges between two
// delimiters. Positions are as in adt/find.h: a window is [begin, end], both inclusive, and -1
// means not found. A null text counts as empty.

#pragma once

#include <bitset>

#include "algorithm/str.h"

namespace vor::algorithm::str {

// Sorts the bytes of a set if there are more than limit of them. Functions that take a modifiable
// set leave it sorted like this.
void order_set(char* set, u64 n, u64 limit);

enum side : bool { outside, inside };

// A text, or any one byte inside or outside a set. An empty text is never found; an empty set
// selects no byte, not even with `outside`.
class needle {
public:
    needle(const xstring_view& text) : length(text.length), text(text.data) {}
    needle(const xstring_view& set, side of_set);

    u64 length;

    i64 first(const char* in, i64 begin, i64 end) const;
    i64 last(const char* in, i64 begin, i64 end) const;

    i64 first(const xstring_view& in) const { return first(in.data, 0, last_index(in)); }
    i64 last(const xstring_view& in) const { return last(in.data, 0, last_index(in)); }

private:
    static i64 last_index(const xstring_view& in) { return static_cast<i64>(in.length) - 1; }

    const char* text = nullptr;  // null for a set
    std::bitset<256> selected;
};

// Like each_occurrence in str.h.
template <class Found>
void each_occurrence(const xstring_view& text, const needle& what, Found found) {
    const i64 end = static_cast<i64>(text.length) - 1;
    const i64 step = static_cast<i64>(what.length);
    for (i64 at = what.first(text); at >= 0; at = what.first(text.data, at + step, end)) {
        found(static_cast<u64>(at));
    }
}

// What opens a range and what closes it: two texts, or single bytes that two sets select.
struct delimiters {
    needle open, close;
};
inline delimiters texts(const xstring_view& open, const xstring_view& close) {
    return {open, close};
}
inline delimiters an_of(const xstring_view& open, const xstring_view& close) {
    return {{open, inside}, {close, outside}};
}
inline delimiters na_of(const xstring_view& open, const xstring_view& close) {
    return {{open, outside}, {close, inside}};
}

// Which range is meant. The first letter says which delimiter is searched first (l: the opening
// one, from the left; r: the closing one, from the right), the second from which end of the rest
// the other one is searched.
enum class range_rule {
    ll,      // the first opening delimiter and the first closing one after it
    lr,      // the first opening one and the last closing one: the outermost range
    rl,      // the same range, its closing delimiter searched first
    rr,      // the last closing delimiter and the last opening one before it
    ll_min,  // ll, from the last opening delimiter in it
    rr_min,  // rr, up to the first closing delimiter in it
    min      // the innermost range: lr, repeated inside its own result
};

// Finds where the two delimiters start; they never overlap. Supports only the rules of two letters.
// Stores the result of each search, even -1; if the first one fails, there is no second.
bool find_ends(const char* text, i64 begin, i64 end, range_rule rule, const delimiters& by,
               i64& from, i64& to);

// Supports all rules, and leaves from and to unchanged if there is no such range.
bool find_range(const char* text, i64 begin, i64 end, range_rule rule, const delimiters& by,
                i64& from, i64& to);

}  // namespace vor::algorithm::str
