#include "algorithm/tools/split.h"

#include <algorithm>

namespace vor::algorithm::str {

adt::vector<range_p> find_ranges(const xstring_view& text, range_rule rule, const delimiters& by,
                                 u64 most) {
    adt::vector<range_p> found;
    i64 begin = 0, end = static_cast<i64>(text.length) - 1, from, to;
    while (found.size < most && find_range(text.data, begin, end, rule, by, from, to)) {
        found.push_back({text.data + from, text.data + to});
        if (from_the_end(rule)) {
            end = from - 1;
        } else {
            begin = to + static_cast<i64>(by.close.length);
        }
    }
    if (from_the_end(rule)) std::reverse(found.begin(), found.end());
    return found;
}

}  // namespace vor::algorithm::str
