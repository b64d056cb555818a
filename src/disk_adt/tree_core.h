// A persistent AVL tree without its order: how nodes are linked, balanced and counted. One compiled
// class serves all entry types; avl_t adds the order and the search.
//
// Every change is one operation of the store: whole on disk, or absent. When it can't be written,
// the call returns false and the tree is unchanged.

#pragma once

#include <memory>

#include "disk_adt/node_layout.h"
#include "disk_adt/node_store.h"
#include "disk_adt/row_set.h"
#include "disk_adt/row_values.h"

namespace vor::disk_adt {

class tree_core {
public:
    // Takes over an open store. cache_depth: the number of top levels to keep memory for.
    tree_core(std::unique_ptr<node_store> store, node_layout layout, u16 cache_depth);

    node_store& store() const { return *store_; }
    const node_layout& layout() const { return layout_; }
    i64 root() const { return store_->root(); }

    // Number of entries. Row trees only.
    u64 size() const;

    // Removes all entries. Later ones reuse the freed nodes, the old root's first.
    bool clear();

    // Removes all entries of these rows, in one walk that relinks the remaining nodes.
    bool erase_rows(const row_set& gone);

    // Loads the upper levels as configured. Call when the tree's store got new files.
    void reload();

    // Loads the top levels, cache_depth * ratio of them, as long as there is free memory.
    void cache(float ratio);

    // The record of a node that was reached by a link of its parent, no_node for the root. Null
    // when the node names another parent: a damaged link could lead round for ever.
    const u8* follow(i64 parent, i64 pos) const {
        const u8* node = store_->view(pos);
        if (get_field<i64>(node, parent_at) == parent) return node;
        store_->report_damage();
        return nullptr;
    }

    // Positions of a node's neighbours; no_node when there is none.
    i64 child(i64 pos, u64 side) const {
        const i64 below = get_field<i64>(store_->view(pos), side);
        return below != no_node && follow(pos, below) ? below : no_node;
    }
    i64 l_node(i64 pos) const { return child(pos, left_at); }
    i64 r_node(i64 pos) const { return child(pos, right_at); }
    i64 p_node(i64 pos) const { return get_field<i64>(store_->view(pos), parent_at); }

    // For a record whose neighbours aren't needed. The first look at a block reads only the record,
    // into room; the second one loads the block into memory.
    const u8* look(i64 pos, u8* room) const;

    // For the same purpose. Row trees only.
    row_values& values() const { return values_; }

protected:
    // These change the tree within an open operation.

    // Attaches a new leaf to parent, at its left_at or right_at link; in an empty tree, parent is
    // no_node. entry: the bytes as stored in the record.
    void attach(i64 parent, u64 side, const void* entry);

    // Removes the entry in this node.
    void remove(i64 pos);

    // Replaces the entry in this node by another one with the same place in the order.
    void overwrite(i64 pos, const void* entry);

private:
    i64 reblance(i64 pos);
    void rot_l(i64 pivot) { rotate(pivot, right_at); }
    void rot_r(i64 pivot) { rotate(pivot, left_at); }
    void rotate(i64 pivot, u64 side);
    void del_last(i64 leaf);
    void fm_p_after_del(i64 pos, u64 side);
    void clear(i64 pos, u64& freed);
    void free(i64 pos);
    i64 link(const i64* nodes, u64 n, i64 parent);
    void traverse_cache_util_k(i64 pos, u16 level, u16 limit);

    u64 side_of(i64 parent, i64 child) const;  // the link that leads to the child
    bool is_linked(i64 pos) const;
    i8 balance(i64 pos) const { return get_field<i8>(store_->view(pos), layout_.balance_at()); }
    void set_balance(i64 pos, i8 balance);
    void set_link(i64 pos, u64 link, i64 to);
    void update_size(i64 pos);

    std::unique_ptr<node_store> store_;
    node_layout layout_;
    u16 cache_depth;
    mutable adt::vector<u64> looked_at;  // a bit for each block
    mutable row_values values_;
};

// The row id in a node.
u64 row_id_at(const tree_core& tree, i64 pos);

// The node of a row in a row tree; no_node when there is none.
i64 find_node(const tree_core& rows, u64 row_id);

// Row r is appended as the r-th record, its home, and most rows stay there: returns how many homes
// are worth a look before a search. A home that holds the row's id holds the row. 0 when freed
// nodes aren't marked: a home could then hold a deleted row.
u64 homes(const tree_core& rows);

inline i64 home_of(const tree_core& rows, u64 row_id) {
    return static_cast<i64>((row_id - 1) * rows.layout().rec_len());
}

}  // namespace vor::disk_adt
