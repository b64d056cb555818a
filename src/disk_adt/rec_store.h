// One file of equally long records, held in memory as far as it is used.
//
//   file    u64 head word | records, rec_len bytes each, back to back
//
// A record file's head word is its tree's root; a free-slot file's is its count. A position is the
// byte offset of a record behind the head word.
//
// The file is cut into blocks of as many whole records as fit a frame, and a table gives the frame
// of each block, read when it is first touched. So reading a record is a multiplication, a look
// into the table and an addition.
//
// Changes are made in the frames. The first change of a record in an operation keeps its old bytes,
// so that drop() can put them back. When the operation ends, the journal gets the changed records;
// the file gets them later, in flush(), or when memory is short, in trim().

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
    rec_store(journal& units, const adt::string::xstring& path, u64 rec_len, u64 fresh_head);
    ~rec_store() { close(); }
    rec_store(const rec_store&) = delete;
    rec_store& operator=(const rec_store&) = delete;

    // Makes or empties the file, or opens it after recovery. False: a message was printed.
    [[nodiscard]] bool open(bool create);
    void close();  // lets go of file and memory as they are; drop() and flush() come before
    bool is_open() const { return file.is_open(); }
    const adt::string::xstring& path() const { return name; }
    void follow_file(const adt::string::xstring& path);  // it was renamed, with its undo log

    u64 rec_len() const { return record_len; }
    u64 head() const { return now.head; }
    u64 end() const { return now.end; }  // bytes of all records

    // The record in place, until the next trim() or close(). Where there is none: a node without
    // links, zeros behind them.
    const u8* view(u64 pos) {
        const u8* at = find(pos);
        return at ? at : outside;
    }
    // The same as a copy. Reads no more than the record, for who needs few of them.
    void copy(u64 pos, u8* to);
    bool copy(u64 pos, u64 len, u8* to) const;
    u64 reads() const { return fetched; }  // of the file, so far
    bool holds(u64 pos) const { return pos < now.end && is_start(pos - block_of(pos) * block_len); }

    // How many more records view(pos) can be followed by.
    u64 behind(u64 pos) const {
        const u64 block_end = (block_of(pos) + 1) * block_len;
        return ((block_end < now.end ? block_end : now.end) - pos) / record_len - 1;
    }

    // ---- Changing

    u8* edit(u64 pos);               // where there is no record, the operation has failed
    u64 append(const void* record);  // answers its position
    void set_head(u64 word) { now.head = word; }

    bool has_failed() const { return failed || broken; }

    bool has_changes() const {
        return now.head != then.head || now.end != then.end || old.size() || has_spilled();
    }
    u64 version() const { return has_changes() ? 0 : operation; }
    u64 gathered() const { return old.size() + (log.length() - log_start) + (now.end - then.end); }

    void begin() { failed = false; }
    void fail() { failed = true; }
    void settle();  // the changes stay
    void drop();    // the changes go

    // Hands over all that changed, some of it perhaps twice. False: something could not be read.
    using taker = std::function<void(u64 pos, const u8* bytes, u64 len)>;
    [[nodiscard]] bool each_change(const taker& take);

    // ---- Memory and the file

    void set_share(u64 records) { share = records / (block_len / record_len) + 1; }

    // The hand of the clock goes on over the frames and gives back those that were not used since
    // it last came by, until the pool has room (true) or it has come round. A store that holds no
    // more than its share, or than most, is passed over.
    bool sweep(u64 most);
    void trim();  // all that it takes, of this store alone

    // The same for a walk over all records, which needs few frames at a time: gives those back that
    // it has left. A walk that comes back to them, having read the file twice, may keep them.
    void begin_walk() { walked = 0; }
    void leave_behind();

    // The file is read from one end to the other for the first time. What it leaves behind comes
    // back as fast as fresh memory would.
    bool is_passed() const { return run > long_run && walked < blocks.size + blocks.size / 4; }

    // Before an operation ends: the disk has room for what the file will grow by, so a flush needs
    // none.
    [[nodiscard]] bool reserve();

    // Between operations: makes the file what the memory is.
    [[nodiscard]] bool flush();
    void send() const {  // it is on its way to the device
        if (!is_synced) file.send();
    }
    [[nodiscard]] bool sync();  // it is there

    u32 number = 0;  // in the journal; 0: it doesn't know the file's name yet

private:
    struct state {
        u64 head = 0;
        u64 end = 0;
    };
    struct block {            // one word: a large file has very many
        u64 place : 48 = 0;   // of its frame
        u64 held : 1 = 0;     // it has a frame
        u64 used : 1 = 0;     // lately
        u64 changed : 1 = 0;  // since the file got it

        u8* frame() const { return reinterpret_cast<u8*>(u64{place}); }
    };

    static const u8 outside[max_rec_len];
    static inline util::threshold long_run{"blocks of a long run", 64, 2};

    u64 block_of(u64 pos) const {
        return static_cast<u64>(static_cast<unsigned __int128>(pos) * block_inverse >> 64);
    }
    // Whether a record starts there: only multiples of a number leave a product that small.
    bool is_start(u64 in_block) const { return in_block * record_inverse < record_inverse; }

    u8* find(u64 pos) {
        if (pos >= now.end) return nullptr;
        const u64 b = block_of(pos);
        const u64 in_block = pos - b * block_len;
        if (!is_start(in_block)) return nullptr;
        if (!blocks[b].held && !load(b)) return nullptr;
        block& at = blocks[b];
        if (!at.used) at.used = true;  // storing it each time takes a quarter of an insert
        return at.frame() + in_block;
    }

    void extend(u64 count);
    bool load(u64 b);
    void load_behind();
    void load_missing(u64 first, u64 end);
    void hold(u64 b, u8* frame);
    u8* release(u64 r);  // its frame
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

    journal& units;
    adt::string::xstring name;
    const u64 record_len;
    const u64 fresh_head;
    u64 block_len;       // whole records
    u64 block_inverse;   // 2^64 / block_len, rounded up
    u64 record_inverse;  // 2^64 / record_len, rounded up

    rec_file file;
    undo_log log;
    u64 log_start = 0;  // where the operation's entries begin
    u64 file_head = 0;  // as the file has it
    u64 written = 0;    // how far the file was written since the last flush
    u64 reserved = 0;   // how far the disk has room for it
    bool is_synced = true;

    state now;
    state then;  // when the operation began
    // Undo entries of the operation that the log doesn't hold. Not the system's vector: that one
    // would clear, and so touch, all the memory that it reserves.
    std::vector<u8> old;
    u64 operation = 1;
    bool failed = false;   // the operation
    bool writable = true;  // false: for the rest of the operation, as when the disk is full
    bool broken = false;   // the store, until it is opened again: something could not be taken back

    adt::vector<block> blocks;
    adt::vector<u32> resident;  // blocks that have a frame
    adt::vector<u32> changed;   // blocks that the file lacks
    u64 share = 1;
    u64 hand = 0;             // of the clock that goes round in resident
    u64 fetched = 0;          // how often the file was read
    u64 walked = 0;           // frames that a walk has loaded
    u64 run = 0;              // how many were loaded one behind the other
    u64 run_end = 0;          // the block behind them
    adt::vector<u8> nowhere;  // what edit gives when there is no record
};

}  // namespace vor::disk_adt
