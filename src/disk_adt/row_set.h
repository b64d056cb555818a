// A set of row ids for changes of many rows: a bit for each id from the first to the last.

#pragma once

#include "adt/types.h"
#include "adt/vector.h"

namespace vor::disk_adt {

class row_set {
public:
    // Whether these are more than one in `share` entries of a tree, and close enough together for a
    // set that is no larger than their list. Ids ascend here and below.
    static bool fits(const adt::vector<u64>& ids, u64 entries, u64 share) {
        return ids.size > entries / share && (ids[ids.size - 1] - ids[0]) / 64 <= ids.size;
    }

    explicit row_set(const adt::vector<u64>& ids)
        : first(ids[0]), span(ids[ids.size - 1] - first + 1) {
        bits.reserve_exact(span / 64 + 1);
        for (const u64 id : ids) bits.data[(id - first) / 64] |= u64{1} << (id - first) % 64;
    }

    bool has(u64 id) const {
        const u64 at = id - first;
        return at < span && bits.data[at / 64] >> at % 64 & 1;
    }

private:
    const u64 first;
    const u64 span;
    adt::vector<u64> bits;
};

}  // namespace vor::disk_adt
