// The nodes of one persistent tree: its record file, and the free-slot file beside it, a stack of
// freed node positions that are used again before the record file grows.
//
//   record file      i64 root position, -1 for an empty tree | records, rec_len bytes each
//   free-slot file   u64 count | i64 positions; those past the count are meaningless
//
// Knows only the length of a node. A position is the byte offset of a record after the root word.
// Not safe for concurrent use, not even for reading.
//
//   store->begin_op();
//   i64 pos = store->alloc(record);          // a whole record, rec_len bytes
//   set_field(store->edit(parent), left_at, pos);
//   if (!store->end_op()) ...                // disk full: the store is as it was before begin_op
//
// Operations nest. The outermost end_op commits through the journal, unless an earlier caller of
// begin_op passes the store to journal::commit together with others.

#pragma once

#include <memory>
#include <shared_mutex>
#include <utility>

#include "adt/types.h"
#include "adt/xstring.h"
#include "disk_adt/damage_watch.h"
#include "disk_adt/frame_pool.h"
#include "disk_adt/journal.h"
#include "disk_adt/rec_store.h"

namespace vor::disk_adt {

class node_store {
public:
    using xstring = adt::string::xstring;

    // Undoes what an earlier process left half done, then creates missing files. A missing record
    // file means a new tree: an old free-slot file is emptied. Null, after a message, when it can't
    // be opened. The files must lie in the journal's directory or below, and the journal must
    // outlive the store. A record has 8 to 1024 bytes.
    static std::unique_ptr<node_store> open_store(journal& log, const xstring& data_path,
                                                  const xstring& free_path, u64 rec_len);
    ~node_store();  // closes
    node_store(const node_store&) = delete;
    node_store& operator=(const node_store&) = delete;

    // Drops an unfinished operation and closes the files: they may then be renamed, replaced or
    // removed. If the journal holds changes of this store, it is flushed; see journal::flush for
    // what that requires. False: a file could not be written; the store stays open and whole, and
    // its files must stay where they are. A no-op on a closed store.
    [[nodiscard]] bool close();

    // After close(): opens whatever files have these names now.
    [[nodiscard]] bool reopen();

    // Flush the journal, rename the open files, then call this.
    void follow_files(const xstring& data_path, const xstring& free_path);

    // A closed store is empty, and no operation on it succeeds.
    bool is_open() const { return records.is_open(); }
    const xstring& data_path() const { return records.path(); }
    const xstring& free_path() const { return slots_left.path(); }

    // ---- Reading

    i64 root() const { return static_cast<i64>(records.head()); }

    // The record in place, with its current content. The pointer is valid until the next ease(),
    // flush or close, or the end of the outermost operation. Any other position reads as a node
    // without links, followed by zeros, so a walk over a damaged link ends.
    const u8* view(i64 pos) { return records.view(static_cast<u64>(pos)); }

    // The same as a copy, for callers that need few records: their neighbours aren't read.
    void copy(i64 pos, u8* to) { records.copy(static_cast<u64>(pos), to); }

    // Copies len bytes and keeps none in memory. Returns false without a message on a read error.
    bool copy(i64 pos, u64 len, u8* to) { return records.copy(static_cast<u64>(pos), len, to); }

    // How often blocks or records were read from the file.
    u64 reads() const { return records.reads(); }

    // How many records directly follow that one in memory.
    u64 behind(i64 pos) const { return records.behind(static_cast<u64>(pos)); }

    // Records in the file, freed ones included: the next new position is slots() * rec_len().
    u64 slots() const { return records.end() / records.rec_len(); }
    bool has_slots(u64 n) const { return records.end() == n * records.rec_len(); }
    u64 rec_len() const { return records.rec_len(); }

    // Changes with each operation that changes the store; 0 within one.
    u64 version() const { return records.version(); }

    u64 free_count() const { return slots_left.head(); }
    i64 free_at(u64 k);  // 0 is the bottom of the stack, free_count() - 1 the next to be used
    i64 next_free();     // the slot that alloc will use; -1: a new one
    void forget_free() { slots_left.set_head(0); }  // only wastes the slots

    // Lets memory be given back when it is short. The caller must hold no pointer from view or
    // edit, into this store or another one under the same lock (used_under). Call between two tree
    // operations and in a long walk: when memory is short, every 64 steps, since each may take a
    // frame and the pool may have only a few hundred left then.
    void ease() {
        if (is_walked || records.is_passed()) records.leave_behind();
        if (frame_pool::is_full()) log.make_room(this);
    }

    // From now on, every thread that uses the store must hold this lock. Others may then take it to
    // give back the memory of an idle store.
    void used_under(std::shared_mutex& lock);

    // The store's share of memory is the write cache and 2^levels records, for the top of its tree.
    void keep_levels(u64 levels);

    // ---- Changing, between begin_op and end_op

    void begin_op() {
        if (depth++ == 0) begin();
    }

    // Ends the innermost operation. The outermost one commits. False: it or a part of it failed;
    // the changes are rolled back when the outermost one ends. A no-op outside an operation.
    [[nodiscard]] bool end_op();

    // Marks the operation as failed: its end rolls it back.
    void fail() { records.fail(); }
    bool has_failed() const { return records.has_failed() || slots_left.has_failed(); }

    // Call for a record that its tree can't have written: the file was damaged from outside. Prints
    // a message, once, and fails the operation.
    void report_damage();
    bool is_known_damaged() const { return is_damaged; }

    // Rolls back everything since the outermost begin_op and ends it. A no-op outside an operation.
    void drop();

    void set_root(i64 pos) { records.set_head(static_cast<u64>(pos)); }

    // The same as view, for writing. Any other position fails the operation.
    u8* edit(i64 pos) { return records.edit(static_cast<u64>(pos)); }

    // Stores a new record, in the slot freed last or at the end of the file. Fill the whole record,
    // gaps with zeros: equal contents then give equal files.
    i64 alloc(const void* record);

    i64 append(const void* record) { return static_cast<i64>(records.append(record)); }

    // Lets its slot be reused; the record keeps its bytes.
    void free(i64 pos);
    i64 take_free();  // the slot freed last; there must be one

private:
    friend class journal;
    friend class whole_walk;

    node_store(journal& log, const xstring& data_path, const xstring& free_path, u64 rec_len);
    void let_go();
    void begin();
    void settle();
    bool sweep(u64 most);
    void trim();

    journal& log;
    rec_store records;
    rec_store slots_left;
    std::shared_mutex* users = nullptr;
    u64 levels = 0;
    u64 depth = 0;
    bool is_walked = false;
    bool is_damaged = false;
};

// While it exists, one walk goes over the whole tree, for the last time in a while: what the walk
// has passed doesn't stay in memory.
class whole_walk {
public:
    explicit whole_walk(node_store& s) : store(s) {
        store.records.begin_walk();
        store.is_walked = true;
    }
    ~whole_walk() { store.is_walked = false; }
    whole_walk(const whole_walk&) = delete;
    whole_walk& operator=(const whole_walk&) = delete;

private:
    node_store& store;
};

// One operation on a store: commit() ends it, an early return or an exception rolls it back.
// Either may give memory back, as ease() does: the caller must hold no pointers then.
class operation {
public:
    explicit operation(node_store& s) : store(&s) { s.begin_op(); }
    ~operation() {
        if (!store) return;
        store->fail();
        (void)store->end_op();
    }
    operation(const operation&) = delete;
    operation& operator=(const operation&) = delete;

    [[nodiscard]] bool commit() {
        const bool ok = store->end_op();
        std::exchange(store, nullptr)->ease();
        return ok;
    }

private:
    node_store* store;
};

}  // namespace vor::disk_adt
