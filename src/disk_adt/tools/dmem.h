// The records of a node_store as values of their type, for programs that keep their own data in
// such files:
//
//   struct point { i64 x, y; };
//   auto store = node_store::open_store(log, "points.dt", "points.us", sizeof(point));
//   dmem_block_l<point> points(*store);
//   const i64 pos = points.alloc_1({3, 4});     // in a freed slot, or at the end
//   points.owner.modify(pos / sizeof(point), {3, 5});
//   points.push_ptr(pos);                       // lets the slot be reused
//
// Both classes are views: the store has opened the files, and must outlive them. A change is whole
// on disk when it returns true, and absent when it returns false. Changes between store->begin_op()
// and end_op() become one. In the files of a tree, nothing checks that the result is still a tree.
// The journal grows with every change: flush it when journal::wants_flush says so.

#pragma once

#include <cassert>
#include <cstring>
#include <type_traits>

#include "disk_adt/node_layout.h"
#include "disk_adt/node_store.h"

namespace vor::disk_adt {

// The record file. An index counts records; a position counts bytes after the root word, which
// itself has the position root_word.
template <class T>
class dmem_l {
public:
    static_assert(std::is_trivially_copyable_v<T>);
    static constexpr u64 root_word = ~u64{0} - 7;  // -8

    explicit dmem_l(node_store& store) : store(store) { assert(store.rec_len() == sizeof(T)); }

    // False, leaving record unchanged, when there is none or it can't be read.
    bool fetch(u64 index, T& record) const {
        return index < store.slots() && fetch(index * sizeof(T), &record, sizeof(T));
    }
    [[nodiscard]] bool modify(u64 index, const T& record) {
        return index < store.slots() && modify(index * sizeof(T), &record, sizeof(T));
    }

    // A part of one record, or the whole root word: the position of a record, or no_node.
    bool fetch(u64 pos, void* to, u64 n) const {
        if (pos == root_word && n == sizeof(i64)) {
            set_field(to, 0, store.root());
            return true;
        }
        if (!holds(pos, n)) return false;
        const damage_watch damage;
        const u8* const record = store.view(start_of(pos));
        const bool is_read = !damage.met();
        if (is_read) std::memcpy(to, record + pos % sizeof(T), n);
        store.ease();
        return is_read;
    }
    [[nodiscard]] bool modify(u64 pos, const void* from, u64 n) {
        const bool is_root = pos == root_word && n == sizeof(i64);
        if (is_root ? !is_node(get_field<i64>(from, 0)) : !holds(pos, n)) return false;
        operation op(store);
        if (is_root) {
            store.set_root(get_field<i64>(from, 0));
        } else {
            std::memcpy(store.edit(start_of(pos)) + pos % sizeof(T), from, n);
        }
        return op.commit();
    }

    // Appends n copies. Returns the position of the first, or no_node.
    i64 append(u64 n, const T& record) {
        const i64 first = static_cast<i64>(store.slots() * sizeof(T));
        operation op(store);
        while (n--) {
            store.append(&record);
            if (n % frame_pool::between_looks == 0) store.ease();
        }
        return op.commit() ? first : no_node;
    }

    [[nodiscard]] bool cancel_log() { return store.end_op(); }
    [[nodiscard]] bool close() { return store.close(); }

private:
    static i64 start_of(u64 pos) { return static_cast<i64>(pos - pos % sizeof(T)); }

    bool holds(u64 pos, u64 n) const {
        return pos / sizeof(T) < store.slots() && n <= sizeof(T) - pos % sizeof(T);
    }
    bool is_node(i64 pos) const {
        return pos == no_node || (start_of(static_cast<u64>(pos)) == pos && holds(pos, sizeof(T)));
    }

    node_store& store;
};

// The stack of freed positions, over the records that they belong to.
template <class T>
class dmem_block_l {
public:
    explicit dmem_block_l(node_store& store) : owner(store), store(store) {}

    dmem_l<T> owner;

    u64 count() const { return store.free_count(); }

    [[nodiscard]] bool push_ptr(i64 pos) {
        operation op(store);
        store.free(pos);
        return op.commit();
    }

    // False, leaving pos unchanged, when there is none or the change failed.
    [[nodiscard]] bool pop_ptr(i64& pos) {
        if (!count()) return false;
        operation op(store);
        const i64 top = store.take_free();
        if (!op.commit()) return false;
        pos = top;
        return true;
    }

    // Stores a record in the slot freed last, or at the end. Returns its position, or no_node.
    i64 alloc_1(const T& record) {
        operation op(store);
        const i64 pos = store.alloc(&record);
        return op.commit() ? pos : no_node;
    }

    [[nodiscard]] bool cancel_log() { return store.end_op(); }
    [[nodiscard]] bool close() { return store.close(); }

private:
    node_store& store;
};

}  // namespace vor::disk_adt
