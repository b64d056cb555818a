// One persistent AVL tree with its order, which is that of its entry type E = {row_id, value}:
//
//   avl_t<field_sv<T>, true>    a column's rows by row id, with subtree sizes
//   avl_t<idx_sv<T>, false>     an index without repeats, by value
//   avl_t<idx_rsv<T>, false>    an index with repeats, by value, then row id
//
// Entries that this order calls equal are the same entry: insert refuses the second, and erase
// takes out whichever is stored. Everything but the search for a place is tree_core.

#pragma once

#include "adt/order.h"
#include "disk_adt/tree_core.h"

namespace vor::disk_adt {

template <class E, bool sized>
class avl_t : public tree_core {
public:
    // Takes over an open store, which holds records of rec_len bytes.
    avl_t(std::unique_ptr<node_store> store, u16 cache_depth)
        : tree_core(std::move(store), layout_of<E>(sized), cache_depth) {}

    static constexpr u32 rec_len = layout_of<E>(sized).rec_len();

    // False when the same entry is stored already or the store can't write; nothing changes then.
    bool insert(const E& entry) {
        operation op(store());
        const place at = find(entry);
        const bool is_new = at.node == no_node;
        if (is_new) attach(at.parent, at.side, bytes(entry).data);
        return finish(op) && is_new;
    }

    // False when there is no such entry or the store can't write; nothing changes then.
    bool erase(const E& entry) {
        operation op(store());
        const place at = find(entry);
        const bool found = at.node != no_node;
        if (found) remove(at.node);
        return finish(op) && found;
    }

    // Writes the entry over the one that the order calls the same: a new value for a row.
    // False as for erase.
    bool replace(const E& entry) {
        operation op(store());
        const i64 node = sized ? find_node(*this, entry.row_id) : find(entry).node;
        if (node != no_node) overwrite(node, bytes(entry).data);
        return finish(op) && node != no_node;
    }

private:
    // An entry as it stands in the record.
    struct bytes {
        explicit bytes(const E& entry) { put_entry(data, entry); }
        u8 data[sizeof(E)];
    };

    struct place {
        i64 node;    // where the entry stands, or no_node
        i64 parent;  // the last node on the way, whose link at `side` leads there
        u64 side;
    };

    place find(const E& entry) const {
        place at = {root(), no_node, left_at};
        while (at.node != no_node) {
            const u8* node = follow(at.parent, at.node);
            if (!node) return {no_node, no_node, left_at};  // the operation has failed
            const stored_entry<decltype(entry.value)> stored(node + layout_of<E>(sized).entry_at());
            const i64 order = adt::order<E>::cmp(entry, stored);
            if (order == 0) break;
            at.parent = at.node;
            at.side = order < 0 ? left_at : right_at;
            at.node = get_field<i64>(node, at.side);
        }
        return at;
    }
};

}  // namespace vor::disk_adt
