// Where the nodes of a tree lie that is built at once, so that a search reads few blocks.
//
// Of every range of entries the lower middle one is on top. The levels are cut into groups, so that
// a group's subtrees fit a block each. In the file a subtree has its nodes in their order, and
// behind it comes all that hangs below, from left to right. With groups of two levels:
//
//   levels 0 1 | 2 3 of the first subtree | 4 5 below it, 4 times | 2 3 of the second | ...
//
// So a walk through all entries still meets the blocks from front to back.

#pragma once

#include "adt/types.h"

namespace vor::disk_adt {

class level_groups {
public:
    // n nodes, of which `together` fit a block. When all do, slot i holds the i-th entry.
    level_groups(u64 n, u64 together);

    u32 count() const { return (uppers + height - 1) / height + 1; }

    // Levels above the lowest group. No node is missing there, so of all nodes in their order each
    // upper one stands between two of the 2^upper_levels() lowest subtrees.
    u32 upper_levels() const { return uppers; }

    struct subtree {
        u64 size;
        i64 parent;  // a slot; -1 for the root
        u32 group;   // of its top, counted from above
        u32 levels;  // of this group, from its top down; 0: all that are left
        u64 slot;    // where its nodes of this group begin
        u64 below;   // and the others

        u64 left_size() const { return (size - 1) / 2; }
        u64 left_in_group() const { return levels ? (u64{1} << (levels - 1)) - 1 : left_size(); }
        u64 top() const { return slot + left_in_group(); }
    };

    // The i-th one from the left whose top is on this level, which is an upper one or the next.
    subtree at(u32 level, u64 i) const;
    subtree left(const subtree& upper) const;
    subtree right(const subtree& upper) const;

private:
    subtree child(const subtree& upper, u64 size, u64 slot, u64 below) const;
    subtree begin_group(u32 group, u64 size, i64 parent, u64 slot) const;

    const u64 n;
    u32 height;  // levels of a group that lies between others
    u32 uppers = 0;
};

}  // namespace vor::disk_adt
