#include "algorithm/tools/needle.h"

#include "algorithm/tools/sort.h"

namespace vor::algorithm::str {

void order_set(char* set, u64 n, u64 limit) {
    if (n > limit) sort::cg::heap(set, n);
}

needle::needle(const xstring_view& set, side of_set) : length(1) {
    for (u64 i = 0; i < set.length; ++i) selected.set(static_cast<u8>(set.data[i]));
    if (of_set == outside && set.length) selected.flip();
}

i64 needle::first(const char* in, i64 begin, i64 end) const {
    if (!in) return -1;
    if (text) return algorithm::first(in, begin, end, text, length);
    for (i64 i = begin; i <= end; ++i) {
        if (selected[static_cast<u8>(in[i])]) return i;
    }
    return -1;
}

i64 needle::last(const char* in, i64 begin, i64 end) const {
    if (!in) return -1;
    if (text) return algorithm::last(in, begin, end, text, length);
    for (i64 i = end; i >= begin; --i) {
        if (selected[static_cast<u8>(in[i])]) return i;
    }
    return -1;
}

bool find_ends(const char* text, i64 begin, i64 end, range_rule rule, const delimiters& by,
               i64& from, i64& to) {
    if (rule == range_rule::ll || rule == range_rule::lr) {
        from = by.open.first(text, begin, end);
        if (from < 0) return false;
        const i64 rest = from + static_cast<i64>(by.open.length);
        to = rule == range_rule::ll ? by.close.first(text, rest, end)
                                    : by.close.last(text, rest, end);
        return to >= 0;
    }
    to = by.close.last(text, begin, end);
    if (to < 0) return false;
    from = rule == range_rule::rl ? by.open.first(text, begin, to - 1)
                                  : by.open.last(text, begin, to - 1);
    return from >= 0;
}

bool find_range(const char* text, i64 begin, i64 end, range_rule rule, const delimiters& by,
                i64& from, i64& to) {
    using enum range_rule;
    const range_rule outer = rule == ll_min ? ll : rule == rr_min ? rr : rule == min ? lr : rule;
    const i64 step = static_cast<i64>(by.open.length);
    i64 o, c, next_o, next_c;
    if (!find_ends(text, begin, end, outer, by, o, c)) return false;
    if (rule == ll_min) {
        while ((next_o = by.open.first(text, o + step, c - 1)) >= 0) o = next_o;
    } else if (rule == rr_min) {
        while ((next_c = by.close.last(text, o + step, c - 1)) >= 0) c = next_c;
    } else if (rule == min) {
        while (find_ends(text, o + step, c - 1, lr, by, next_o, next_c)) o = next_o, c = next_c;
    }
    from = o;
    to = c;
    return true;
}

}  // namespace vor::algorithm::str
