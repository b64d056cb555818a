// Walks the entries of a tree in order, from any point on, each node read once.
//
//   tree_cursor at(tree);
//   at.seek([&](const u8* entry) { return ...; });    or seek_rank(i)
//   for (; at.entry(); at.next()) ...
//
// Between seek and the last next, nothing else may use the same tree.

#pragma once

#include "disk_adt/tree_core.h"

namespace vor::disk_adt {

class tree_cursor {
public:
    enum class order { ascending, descending };

    // Higher than any balanced tree that fits 64-bit positions.
    static constexpr u32 max_height = 92;

    explicit tree_cursor(const tree_core& tree, order by = order::ascending);

    // Goes to the first entry of the walk for which `reached` returns true. It must do so for all
    // later ones, too. It gets the entry's bytes as stored in the record, unaligned.
    template <class predicate>
    void seek(predicate reached) {
        depth = 0;
        descend(no_node, tree.root(), reached);
    }

    // The same among the entries after the current one. Skips n of them in about log(n) steps.
    template <class predicate>
    void leap(predicate reached) {
        pending last = top();
        for (--depth; depth && !reached(entry()); --depth) last = top();
        descend(last.pos, get_field<i64>(last.node, far), reached);
        if (is_due) look_at_memory();
    }

    void seek_first() {
        seek([](const u8*) { return true; });
    }

    // Goes to the entry that has i others before it. Row trees only, ascending only.
    void seek_rank(u64 i);

    // The entry's bytes, unaligned and valid until the next call; null past the last entry.
    const u8* entry() const { return depth ? top().node + entry_at : nullptr; }

    // The entry's node; no_node past the last entry.
    i64 pos() const { return depth ? top().pos : no_node; }

    void next();

private:
    // A node that the walk has yet to pass, with its whole far side.
    struct pending {
        i64 pos;
        const u8* node;
    };

    // Continues from pos down. All nodes there are still ahead in the walk.
    template <class predicate>
    void descend(i64 parent, i64 pos, predicate reached) {
        while (pos != no_node) {
            const u8* node = tree.follow(parent, pos);
            if (!node) return;
            const bool ahead = reached(node + entry_at);
            if (ahead) push(pos, node);
            parent = pos;
            pos = get_field<i64>(node, ahead ? near : far);
            is_due |= pace.is_due();
        }
    }
    void look_at_memory();

    const u8* view(i64 pos) const { return tree.store().view(pos); }
    const pending& top() const { return stack[depth - 1]; }

    void push(i64 pos, const u8* node) {
        if (depth < max_height) stack[depth++] = {pos, node};
    }

    const tree_core& tree;
    const u32 entry_at;
    const u64 near;  // the link to what the walk visits before a node
    const u64 far;   // and after it
    u32 depth = 0;
    walk_pace pace;  // of the nodes read: a leap may take a frame for each
    bool is_due = false;
    u32 looks = 0;
    pending stack[max_height];
};

// Passes all entries to take(entry) -> bool, in order, until it returns false.
template <class E>
bool each_entry(const tree_core& tree, auto take) {
    tree_cursor at(tree);
    E entry;
    for (at.seek_first(); at.entry(); at.next()) {
        get_entry(at.entry(), entry);
        if (!take(entry)) return false;
    }
    return true;
}

}  // namespace vor::disk_adt
