// A set of row ids for changes of many rows: a bit for each id from the first to the last.

#pragma once

#include <algorithm>
#include <bit>

#include "adt/types.h"
#include "adt/vector.h"

namespace vor::disk_adt {

class row_set {
public:
    // Whether these are more than one in `share` of a tree's entries, and close enough together for
    // a set that takes no more memory than their list, or than a byte for each entry.
    static bool fits(const adt::vector<u64>& ids, u64 entries, u64 share) {
        if (ids.size <= entries / share) return false;
        const auto [least, most] = std::minmax_element(ids.begin(), ids.end());
        return (*most - *least) / 64 <= std::max(ids.size, entries / 8);
    }

    row_set() = default;  // empty

    // ids: at least one, in any order.
    explicit row_set(const adt::vector<u64>& ids) {
        const auto [least, most] = std::minmax_element(ids.begin(), ids.end());
        first = *least;
        span = *most - first + 1;
        bits.reserve_exact(span / 64 + 1);
        for (const u64 id : ids) {
            u64& word = bits.data[(id - first) / 64];
            const u64 bit = u64{1} << (id - first) % 64;
            count += !(word & bit);
            word |= bit;
        }
    }

    u64 size() const { return count; }

    // How many groups of 64 consecutive ids they fall in.
    u64 groups() const {
        const u64 all = span / 64 + 1;
        return all - u64(std::count(bits.data, bits.data + all, u64{0}));
    }

    bool has(u64 id) const {
        const u64 at = id - first;
        return at < span && bits.data[at / 64] >> at % 64 & 1;
    }

    // Ascending.
    void list(adt::vector<u64>& out) const {
        out.size = 0;
        out.reserve_raw(count);
        for (u64 at = 0; out.size < count; ++at)
            for (u64 left = bits.data[at]; left; left &= left - 1)
                out.push_back(first + at * 64 + std::countr_zero(left));
    }

private:
    u64 first = 0;
    u64 span = 0;
    u64 count = 0;
    adt::vector<u64> bits;
};

// Sorts ascending. Many ids that lie close together take a tenth of the time of std::sort.
inline void sort_ids(adt::vector<u64>& ids) {
    constexpr u64 few = 64;
    if (std::is_sorted(ids.begin(), ids.end())) return;
    if (ids.size > few && row_set::fits(ids, 0, 1)) {
        const row_set all(ids);
        if (all.size() == ids.size) return all.list(ids);  // no duplicates
    }
    std::sort(ids.begin(), ids.end());
}

}  // namespace vor::disk_adt
