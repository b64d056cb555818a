#include "disk_adt/level_groups.h"

#include <algorithm>
#include <bit>

namespace vor::disk_adt {

level_groups::level_groups(u64 n, u64 together) : n(n) {
    together = std::max<u64>(together, 3);
    height = static_cast<u32>(std::bit_width(together + 1)) - 1;
    while (n >> uppers > together) ++uppers;
}

level_groups::subtree level_groups::at(u32 level, u64 i) const {
    subtree t = begin_group(0, n, -1, 0);
    while (level--) t = i >> level & 1 ? right(t) : left(t);
    return t;
}

level_groups::subtree level_groups::left(const subtree& upper) const {
    return child(upper, upper.left_size(), upper.slot, upper.below);
}

level_groups::subtree level_groups::right(const subtree& upper) const {
    const u64 left_below = upper.left_size() - upper.left_in_group();
    return child(upper, upper.size / 2, upper.top() + 1, upper.below + left_below);
}

level_groups::subtree level_groups::child(const subtree& upper, u64 size, u64 slot,
                                          u64 below) const {
    const i64 parent = static_cast<i64>(upper.top());
    if (upper.levels == 1) return begin_group(upper.group + 1, size, parent, below);
    return {size, parent, upper.group, upper.levels - 1, slot, below};
}

// The topmost group gets the levels that are left over.
level_groups::subtree level_groups::begin_group(u32 group, u64 size, i64 parent, u64 slot) const {
    if (group + 1 == count()) return {size, parent, group, 0, slot, slot + size};
    const u32 levels = group ? height : (uppers - 1) % height + 1;
    return {size, parent, group, levels, slot, slot + (u64{1} << levels) - 1};
}

}  // namespace vor::disk_adt
