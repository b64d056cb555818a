// Lays out the nodes of a tree that is built at once, so that a search reads few blocks.
//
// The lower middle entry of every range is its top. The levels are divided into groups, so that
// each subtree within a group fits in a block. In the file, the nodes of such a subtree lie in
// order, followed by all that hangs below it, from left to right. With groups of two levels:
//
//   levels 0 1 | 2 3 of the first subtree | 4 5 below it, 4 times | 2 3 of the second | ...
//
// So a walk through all entries still visits the blocks from front to back.

#pragma once

#include "adt/types.h"

namespace vor::disk_adt {

class level_groups {
public:
    // n nodes, of which `together` fit in a block. When all do, slot i holds the i-th entry.
    level_groups(u64 n, u64 together);

    u32 count() const { return (uppers + height - 1) / height + 1; }

    // Levels above the lowest group. These are complete, so in the order of all nodes, each upper
    // one stands between two of the 2^upper_levels() lowest subtrees.
    u32 upper_levels() const { return uppers; }

    struct subtree {
        u64 size;
        i64 parent;  // a slot; -1 for the root
        u32 group;   // of its top, counted from above
        u32 levels;  // of this group, from its top down; 0: all that are left
        u64 slot;    // where its nodes of this group begin
        u64 below;   // and where the others do

        u64 left_size() const { return (size - 1) / 2; }
        u64 left_in_group() const { return levels ? (u64{1} << (levels - 1)) - 1 : left_size(); }
        u64 top() const { return slot + left_in_group(); }
    };

    // The i-th subtree from the left whose top is on this level, at most upper_levels().
    subtree at(u32 level, u64 i) const;
    subtree left(const subtree& upper) const;
    subtree right(const subtree& upper) const;

private:
    subtree child(const subtree& upper, u64 size, u64 slot, u64 below) const;
    subtree begin_group(u32 group, u64 size, i64 parent, u64 slot) const;

    const u64 n;
    u32 height;  // levels of a group between the first and the last
    u32 uppers = 0;
};

}  // namespace vor::disk_adt
