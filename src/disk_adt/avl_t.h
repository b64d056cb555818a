// One persistent AVL tree with its order, which is that of its entry type E = {row_id, value}:
//
//   avl_t<field_sv<T>, true>    a column's rows by row id, with subtree sizes
//   avl_t<idx_sv<T>, false>     an index without repeats, by value
//   avl_t<idx_rsv<T>, false>    an index with repeats, by value, then row id
//
// Entries that compare equal are the same entry: insert refuses the second, and erase removes
// whichever is stored. Everything but the search is in tree_core.

#pragma once

#include <algorithm>
#include <cstdio>
#include <deque>

#include "adt/order.h"
#include "disk_adt/entry_sorter.h"
#include "disk_adt/tree_cursor.h"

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
        const bool is_new = ins_i(entry);
        return op.commit() && is_new;
    }

    // False when there is no such entry or the store can't write; nothing changes then.
    bool erase(const E& entry) {
        operation op(store());
        const bool found = erase_i(entry);
        return op.commit() && found;
    }

    // Prefetches the paths to up to ways_at_once entries about to be erased one by one: level by
    // level, so that all memory accesses overlap. Erasing takes a third less time then.
    static constexpr u64 ways_at_once = 16;
    void approach(const auto* entries, u64 count) const {
        i64 at[ways_at_once];
        std::fill_n(at, count, root());
        bool goes_on = true;
        for (u32 level = 0; goes_on && level < tree_cursor::max_height; ++level) {
            goes_on = false;
            for (u64 i = 0; i < count; ++i) {
                const u8* node = store().view(at[i]);
                const stored_entry<decltype(E::value)> here(node + layout_of<E>(sized).entry_at());
                const i64 order = adt::order<E>::cmp(entries[i], here);
                at[i] = get_field<i64>(node, order <= 0 ? left_at : right_at);
                goes_on |= at[i] != no_node;
                const u8* next = store().view(at[i]);
                for (const u8* part : {next, next + rec_len - 1}) __builtin_prefetch(part);
            }
            store().ease();
        }
    }

    // For use within an operation that the caller begins and ends.
    bool ins_i(const E& entry) {
        const place at = find(entry);
        if (at.node != no_node) return false;
        attach(at.parent, at.side, bytes(entry).data);
        return true;
    }
    bool erase_i(const E& entry) {
        const place at = find(entry);
        if (at.node == no_node) return false;
        remove(at.node);
        return true;
    }

    // Overwrites the entry that compares equal: a new value for a row. False as for erase.
    bool replace(const E& entry) {
        operation op(store());
        const i64 node = sized ? find_node(*this, entry.row_id) : find(entry).node;
        if (node != no_node) overwrite(node, bytes(entry).data);
        return op.commit() && node != no_node;
    }

    // Replaces all entries of these rows by fresh ones, in one walk: the nodes keep their places in
    // the tree, and the entries between an old and a new place move along. False when the store
    // can't write or the numbers of old and fresh entries differ; nothing changes then.
    bool exchange(const row_set& gone, entry_sorter<E>& fresh) {
        operation op(store());
        std::deque<i64> nodes;  // passed by the walk, waiting for their entry
        std::deque<E> entries;  // next in the new order, waiting for their node
        const auto settle = [&](u64 most) {
            for (; most && !nodes.empty() && !entries.empty(); --most) {
                put(nodes.front(), entries.front());
                nodes.pop_front();
                entries.pop_front();
            }
        };

        u64 left = fresh.count();
        E next;
        if (left && !fresh.next(next)) return false;
        const auto take_next = [&] {
            entries.push_back(next);
            return --left == 0 || fresh.next(next);
        };
        tree_cursor at(*this);
        for (at.seek_first(); at.entry(); at.next()) {
            E entry;
            get_entry(at.entry(), entry);
            while (left && adt::key_less(next, entry)) {
                if (!take_next()) return false;
            }
            nodes.push_back(at.pos());
            if (!gone.has(entry.row_id)) entries.push_back(entry);
            settle(2);  // few: memory can be given back only between two steps
        }
        while (left) {
            if (!take_next()) return false;
        }
        if (nodes.size() != entries.size()) {
            if (!store().has_failed()) store().report_damage();  // it has other rows than it should
            return false;
        }
        while (!nodes.empty()) {
            settle(frame_pool::between_looks);
            store().ease();
        }
        return op.commit();
    }

    // ---- Bulk import and export, for programs that embed the library: tools/whole_trees.h

    bool mtr_import(const adt::vector<E>& entries);
    bool import_from_disk(const adt::string::xstring& path);
    bool dump(std::FILE* to) const;
    void range(u64 from, u64 to, adt::vector<E>& out) const requires sized;

private:
    // Writes only what differs.
    void put(i64 node, const E& entry) {
        const bytes now(entry);
        const u8* before = store().view(node) + layout_of<E>(sized).entry_at();
        if (std::memcmp(before, now.data, sizeof now.data) != 0) overwrite(node, now.data);
    }

    // An entry as stored in the record.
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
