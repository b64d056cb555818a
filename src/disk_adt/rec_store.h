// One file of fixed-length records; the parts in use are held in memory.
//
//   file    u64 head word | records, rec_len bytes each, back to back
//
// The head word of a record file is its tree's root, that of a free-slot file its count. A position
// is the byte offset of a record after the head word.
//
// The file is divided into blocks of as many whole records as fit in a frame. A table maps each
// block to its frame, which is read on first use. So finding a record takes a multiplication, a
// table lookup and an addition.
//
// Changes are made in the frames. An operation's first change to a record saves its old bytes, so
// that drop() can restore them. When the operation ends, the changed records go to the journal;
// they reach the file later, in flush(), or in sweep() when memory is short.

#pragma once

#include <functional>
#include <vector>

#include "adt/types.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "disk_adt/frame_pool.h"
#include "disk_adt/rec_file.h"
#include "disk_adt/undo_log.h"
#include "util/threshold.h"

namespace vor::disk_adt {

class journal;

class rec_store {
public:
    static constexpr u64 head_len = 8;
    static constexpr u64 max_rec_len = 1024;

    // fresh_head is the head word of a new file.
    rec_store(journal& j, const adt::string::xstring& path, u64 rec_len, u64 fresh_head);
    ~rec_store() { close(); }
    rec_store(const rec_store&) = delete;
    rec_store& operator=(const rec_store&) = delete;

    // Makes or empties the file, or opens it after recovery. False: a message was printed.
    [[nodiscard]] bool open(bool create);
    void close();  // releases file and memory as they are: call drop() and flush() first
    bool is_open() const { return file.is_open(); }
    const adt::string::xstring& path() const { return name; }
    void follow_file(const adt::string::xstring& path);  // it was renamed, with its undo log

    u64 rec_len() const { return record_len; }
    u64 head() const { return now.head; }
    u64 end() const { return now.end; }  // bytes of all records

    // The record in place, valid until its frame is freed: by sweep(), trim(), leave_behind(),
    // each_change(), drop() or close(). Where there is none: a node without links, then zeros.
    const u8* view(u64 pos) {
        const u8* at = find(pos);
        return at ? at : outside;
    }
    // The same as a copy. Reads only this record from the file, for callers that need few.
    void copy(u64 pos, u8* to);
    bool copy(u64 pos, u64 len, u8* to) const;
    u64 reads() const { return fetched; }  // of the file, so far
    bool holds(u64 pos) const { return pos < now.end && is_start(pos - block_of(pos) * block_len); }

    // How many more records follow view(pos) in memory.
    u64 behind(u64 pos) const {
        const u64 block_end = (block_of(pos) + 1) * block_len;
        return ((block_end < now.end ? block_end : now.end) - pos) / record_len - 1;
    }

    // ---- Changing

    u8* edit(u64 pos);               // fails the operation where there is no record
    u64 append(const void* record);  // returns its position
    void set_head(u64 word) { now.head = word; }

    bool has_failed() const { return failed || broken; }

    bool has_changes() const {
        return now.head != then.head || now.end != then.end || old.size() || has_spilled();
    }
    u64 version() const { return has_changes() ? 0 : operation; }
    u64 gathered() const { return old.size() + (log.length() - log_start) + (now.end - then.end); }

    void begin() { failed = false; }
    void fail() { failed = true; }
    void settle();  // keeps the changes
    void drop();    // undoes the changes

    // Passes all changes to take, some perhaps twice. False: something can't be read or written.
    using taker = std::function<void(u64 pos, const u8* bytes, u64 len)>;
    [[nodiscard]] bool each_change(const taker& take);

    // ---- Memory and the file

    void set_share(u64 records) { share = records / (block_len / record_len) + 1; }

    // Advances the clock hand over the frames and frees those not used since it last came by, until
    // the pool has room (true) or the round is complete. Stops, too, when the store is down to its
    // share, or to `most` frames if that is less.
    bool sweep(u64 most);
    void trim();  // makes room from this store alone, whatever its share

    // The same for a walk over all records, which needs few frames at a time: frees those that it
    // has passed. A walk that has read the file twice comes back to them, and may keep them.
    void begin_walk() { walked = 0; }
    void leave_behind();

    // Whether the file is being read from end to end for the first time. The blocks passed can then
    // be freed: reading them again takes no longer than getting fresh memory for the next ones.
    bool is_passed() const { return run > long_run && walked < blocks.size + blocks.size / 4; }

    // Before an operation ends: reserves disk space for the file's growth, so a flush needs none.
    [[nodiscard]] bool reserve();

    // Between operations: brings the file up to date with the memory.
    [[nodiscard]] bool flush();
    void send() const {  // starts writing it to the device
        if (!is_synced) file.send();
    }
    [[nodiscard]] bool sync();  // waits until it is there

    u32 number = 0;  // in the journal; 0: it doesn't have the file's name yet

private:
    struct state {
        u64 head = 0;
        u64 end = 0;
    };
    struct block {            // one word: a large file has very many
        u64 place : 48 = 0;   // address of its frame
        u64 held : 1 = 0;     // it has a frame
        u64 used : 1 = 0;     // recently
        u64 changed : 1 = 0;  // since last written to the file

        u8* frame() const { return reinterpret_cast<u8*>(u64{place}); }
    };

    static const u8 outside[max_rec_len];
    static inline util::threshold long_run{"blocks of a long run", 64, 2};

    u64 block_of(u64 pos) const {
        return static_cast<u64>(static_cast<unsigned __int128>(pos) * block_inverse >> 64);
    }
    // Whether a record starts there: only multiples of record_len leave a product that small.
    bool is_start(u64 in_block) const { return in_block * record_inverse < record_inverse; }

    u8* find(u64 pos) {
        if (pos >= now.end) return nullptr;
        const u64 b = block_of(pos);
        const u64 in_block = pos - b * block_len;
        if (!is_start(in_block)) return nullptr;
        if (!blocks[b].held && !load(b)) return nullptr;
        block& at = blocks[b];
        if (!at.used) at.used = true;  // writing it each time takes a quarter of an insert
        return at.frame() + in_block;
    }

    void extend(u64 count);
    bool load(u64 b);
    void load_behind();
    void load_missing(u64 first, u64 end);
    void hold(u64 b, u8* frame);
    u8* release(u64 r);  // returns its frame
    void release_all();
    void mark_changed(u64 b, u64 in_block);
    bool first_touch(u8* frame, u64 in_block);
    void keep_old(u64 pos, const u8* record);
    void put_back(const u8* entries, u64 len);
    void put_back_logged();
    void give_up();
    bool take_difference(const u8* undo_entry, const taker& take);
    bool write_frames();
    bool log_old();
    bool has_spilled() const { return log.length() > log_start; }
    u64 entry_len() const { return undo_log::payload_at + record_len; }

    journal& journal_;
    adt::string::xstring name;
    const u64 record_len;
    const u64 fresh_head;
    u64 block_len;       // whole records
    u64 block_inverse;   // 2^64 / block_len, rounded up
    u64 record_inverse;  // 2^64 / record_len, rounded up

    rec_file file;
    undo_log log;
    u64 log_start = 0;  // where the operation's entries begin
    u64 file_head = 0;  // as in the file
    u64 written = 0;    // how far the file was written since the last flush
    u64 reserved = 0;   // how far disk space is reserved for it
    bool is_synced = true;

    state now;
    state then;  // when the operation began
    // Undo entries of the operation that the log doesn't hold. Not an adt::vector, which would
    // clear, and so touch, all the memory that it reserves.
    std::vector<u8> old;
    u64 operation = 1;
    bool failed = false;   // the operation
    bool writable = true;  // false for the rest of the operation once write_frames() has failed
    bool broken = false;   // the store, until it is reopened: a rollback failed

    adt::vector<block> blocks;
    adt::vector<u32> resident;  // blocks that have a frame
    adt::vector<u32> changed;   // blocks that the file lacks
    u64 share = 1;
    u64 hand = 0;             // of the clock: an index into resident
    u64 fetched = 0;          // how often the file was read
    u64 walked = 0;           // frames that a walk has loaded
    u64 run = 0;              // blocks loaded in sequence
    u64 run_end = 0;          // the block after them
    adt::vector<u8> nowhere;  // what edit returns when there is no record
};

}  // namespace vor::disk_adt
