// The nodes of one persistent tree: its record file, and the free-slot file beside it, a stack of
// freed node positions that are used again before the record file grows.
//
//   record file      i64 root position, -1 for an empty tree | records, rec_len bytes each
//   free-slot file   u64 count | i64 positions; what lies behind the count means nothing
//
// Knows nothing about a node but its length. A position is the byte offset of a record behind the
// root word. Nothing here takes a lock: one thread at a time, reading included.
//
//   store->begin_op();
//   i64 pos = store->alloc(record);          // a whole record, rec_len bytes
//   set_field(store->edit(parent), left_at, pos);
//   if (!store->end_op()) ...                // disk full: the store is as it was before begin_op
//
// Operations nest. The outermost end_op commits through the journal, unless somebody who called
// begin_op before hands the store to journal::commit together with others.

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

    // Creates what is missing, after undoing what an earlier process left half done. A missing
    // record file means a new tree: an old free-slot file is emptied. Null: it can't be opened, the
    // message was printed. The files lie in the journal's directory or below; the journal outlives
    // the store. A record has 8 to 1024 bytes.
    static std::unique_ptr<node_store> open_store(journal& log, const xstring& data_path,
                                                  const xstring& free_path, u64 rec_len);
    ~node_store();  // closes
    node_store(const node_store&) = delete;
    node_store& operator=(const node_store&) = delete;

    // Drops an unfinished operation and lets go of the files: they may then be renamed, replaced or
    // removed. If the journal holds changes of this store, it is flushed; mind what that asks for.
    // False: a file could not be written; the store stays open and whole, leave its files where
    // they are. A closed store is fine.
    [[nodiscard]] bool close();

    // After close(): opens whatever files have these names now.
    [[nodiscard]] bool reopen();

    // The open files were renamed, after the journal was flushed.
    void follow_files(const xstring& data_path, const xstring& free_path);

    // A closed store is empty, and no operation on it succeeds.
    bool is_open() const { return records.is_open(); }
    const xstring& data_path() const { return records.path(); }
    const xstring& free_path() const { return slots_left.path(); }

    // ---- Reading

    i64 root() const { return static_cast<i64>(records.head()); }

    // The record as it stands now, in place. The pointer holds until the next ease(), flush or
    // close. Any other position reads as a node without links and with zeros behind them, so a walk
    // over a damaged link ends.
    const u8* view(i64 pos) { return records.view(static_cast<u64>(pos)); }

    // The same as a copy, for who needs few records of a tree that nobody uses yet: what lies
    // around them isn't read.
    void copy(i64 pos, u8* to) { records.copy(static_cast<u64>(pos), to); }

    // So many bytes from there on, which nobody needs in memory afterwards. False: they can't be
    // read, which isn't told.
    bool copy(i64 pos, u64 len, u8* to) { return records.copy(static_cast<u64>(pos), len, to); }

    // How often blocks or records were read from the file.
    u64 reads() const { return records.reads(); }

    // How many records lie directly behind that one in memory.
    u64 behind(i64 pos) const { return records.behind(static_cast<u64>(pos)); }

    // Records in the file, freed ones included: the next new position is slots() * rec_len().
    u64 slots() const { return records.end() / records.rec_len(); }
    bool has_slots(u64 n) const { return records.end() == n * records.rec_len(); }
    u64 rec_len() const { return records.rec_len(); }

    // Another number after each operation that has changed it; 0 within one.
    u64 version() const { return records.version(); }

    u64 free_count() const { return slots_left.head(); }
    i64 free_at(u64 k);  // 0 is the bottom of the stack, free_count() - 1 the next to be used
    i64 next_free();     // the slot that alloc will use; -1: a new one
    void forget_free() { slots_left.set_head(0); }  // costs no more than the slots

    // Nobody holds a pointer from view or edit, nor into a store of the same users: memory may be
    // given back when it is short. To be called between two tree operations and in a long walk:
    // when memory is short, every 64 steps, since each of them may take a frame and the pool has
    // only some hundred left then.
    void ease() {
        if (is_walked || records.is_passed()) records.leave_behind();
        if (frame_pool::is_full()) log.make_room(this);
    }

    // Whoever uses the store holds this lock. Others may then take it to give back the memory of a
    // store that nobody uses.
    void used_under(std::shared_mutex& lock);

    // 2^levels records beside the write cache are this store's own share of the memory, for the top
    // of its tree.
    void keep_levels(u64 levels);

    // ---- Changing, between begin_op and end_op

    void begin_op() {
        if (depth++ == 0) begin();
    }

    // Ends the innermost operation. The outermost one commits. False: it failed, or a part of it
    // did; the changes are taken back as soon as the outermost one ends. Outside one there is
    // nothing to do.
    [[nodiscard]] bool end_op();

    // The operation can't succeed any more: its end takes it back.
    void fail() { records.fail(); }
    bool has_failed() const { return records.has_failed() || slots_left.has_failed(); }

    // A record can't be what its tree made of it: the file was damaged from outside. Says so, once,
    // and fails.
    void report_damage();
    bool is_known_damaged() const { return is_damaged; }

    // Takes back everything since the outermost begin_op and ends it. Does nothing outside one.
    void drop();

    void set_root(i64 pos) { records.set_head(static_cast<u64>(pos)); }

    // The same as view, for writing. At any other position, the operation fails.
    u8* edit(i64 pos) { return records.edit(static_cast<u64>(pos)); }

    // Stores a new record, in the slot freed last or at the end of the file. Fill the whole record,
    // gaps with zeros: equal contents then give equal files.
    i64 alloc(const void* record);

    i64 append(const void* record) { return static_cast<i64>(records.append(record)); }

    // Its slot may be used again; the record keeps its bytes.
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

// As long as it lives, one walk goes over the whole tree, for the last time in a while: it leaves
// nothing in memory.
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

// One operation on a store: commit() ends it, an early return or an exception takes it back. At its
// end nobody may hold a pointer into the store: that is the time to give memory back.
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
