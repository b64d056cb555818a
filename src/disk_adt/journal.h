// What finished operations changed and the record files don't hold yet.
//
// Record stores change their records in memory. When an operation ends, all that it changed is
// written here in one record, a unit, before anybody is told that it succeeded; the record files
// follow when there is time, in flush(). A killed process therefore loses no finished operation and
// keeps no half of an unfinished one: the next open() repeats the units.
//
// The journal lies in a file whose first 293 bytes belong to somebody else (the catalogue's undo
// record):
//
//   unit      u64 key | u64 length of the sections | sections | u64 sum of key and sections
//   section   u32 number of the file | u32 length of its name | name | u64 record length
//             | u64 head word | runs
//   run       u64 position behind the head word | u64 length | bytes
//
// A run of length 0 ends its section. The name stands only in the first section of a file, relative
// to the journal's directory. The key is a random number, new whenever the journal begins anew: old
// units behind the end have another one, and a unit that was not written to its end lacks the
// right sum. Runs hold what the bytes are, so repeating units that the files hold already does no
// harm.
//
// A unit is not synced when its operation ends, so a power cut can cost the last ones. But the
// record files never run ahead of the device: the journal is synced before they get what it holds,
// and they are before it begins anew. Once it is synced for a flush, a unit without sections says
// so: what is damaged before that was not lost on its way.

#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "adt/types.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "disk_adt/rec_file.h"
#include "util/threshold.h"

namespace vor::disk_adt {

class node_store;
class rec_store;

class journal {
public:
    static constexpr u64 begin = 293;  // offset of the first unit
    // Longer than this, it should be flushed; the second is for when there is no write cache.
    static inline util::threshold limit{"journal", 64ul << 20, 4000};
    static inline util::threshold low_limit{"journal without a write cache", 4ul << 20, 1000};

    // False: nothing waits for the device. Whoever says so syncs all files before they count.
    bool lasts = true;

    journal() = default;
    ~journal();  // closes
    journal(const journal&) = delete;
    journal& operator=(const journal&) = delete;

    // Opens or creates the file and repeats the units of an earlier process. To be called before
    // any store below this directory is opened. False: the message was printed, open nothing.
    [[nodiscard]] bool open(const adt::string::xstring& path);
    bool is_open() const { return file.is_open(); }

    // Ends the operations of all these stores together, at whatever depth they are, with one unit.
    // False (a store had failed, the disk is full): everything that they changed was taken back.
    // Threads may call it side by side, each with stores of its own.
    [[nodiscard]] bool commit(node_store* const* stores, u64 count);
    void drop(node_store* const* stores, u64 count);  // takes everything back

    // Bytes that their operations so far will put into the journal, roughly.
    u64 gathered(node_store* const* stores, u64 count);

    // Brings the record files up to date and begins anew. Touches every store: no operation may
    // have changed anything yet, and nobody may begin one meanwhile. Who reads a store under its
    // lock (node_store::used_under) doesn't mind; at_work is the one that the caller has locked, or
    // null. A no-op when nothing was committed since the last one. To be called before a store's
    // file is renamed, replaced or removed (closing a store calls it). False: the files are as they
    // were, the journal stays.
    [[nodiscard]] bool flush(const node_store* at_work = nullptr);

    // Memory is short: a clock goes round over the frames of all stores that nobody uses and of
    // those that the caller uses, and gives back what was not used lately. Any thread may call it
    // at any time; at_work is the store that it works on, or null.
    void make_room(node_store* at_work);

    // It is time for a flush, between two statements: the journal is long, or found no room to
    // grow.
    bool wants_flush() const;
    bool must_flush() const;  // it is far too long, or what it holds takes the memory of others

    // All finished operations are on the device. Takes no lock. False from the first sync that
    // fails until the next open().
    [[nodiscard]] bool sync();

    // That file could not be synced. Nobody can tell what of it is on the device, and a second try
    // would succeed without writing it: from now on nothing is committed or flushed, until the next
    // open() repeats all. Prints errno. Always false.
    bool distrust(const adt::string::xstring& file);

    // False, after a message: only the next open() brings the record files up to date again.
    bool is_usable() const;

    // Flushes and cuts the file back to its owner's part. All stores must have been closed.
    [[nodiscard]] bool close();

private:
    friend class node_store;
    friend class rec_store;
    class writer;
    class reader;
    struct target;

    void take_back(node_store* const* group, u64 count);
    bool write_unit(node_store* const* group, u64 count);
    bool write_section(writer& unit, rec_store& store, u32 number);
    bool redo();
    bool redo_section(reader& section, adt::vector<target>& files);
    bool on_stores(const std::function<bool(node_store&)>& work);
    bool begin_anew(u64 most = limit);                    // bytes that the file keeps
    bool admits(const adt::string::xstring& file) const;  // a store's
    void sweep(const node_store* at_work);
    void enter(node_store* store);
    void leave(node_store* store);

    std::mutex lock;
    adt::string::xstring path;
    u64 dir_len = 0;  // of path, with its last slash: where file names begin
    rec_file file;
    std::atomic<u64> end = begin;  // where the next unit goes
    std::atomic<u64> synced = begin;
    u64 sent = begin;                   // on the way to the device
    std::atomic<bool> crowded = false;  // there was no room for a unit or for what it changes
    u64 key = 0;
    u32 named = 0;                    // files that got a number since the journal began anew
    std::atomic<bool> stuck = false;  // holds changes of a store that closed without writing them
    std::atomic<bool> distrusted = false;
    std::atomic<bool> has_broken = false;  // a store that can't be used
    adt::vector<node_store*> stores;
    u64 hand = 0;            // of the clock: the store that it has come to
    adt::vector<u8> buffer;  // of the unit that is being written
};

}  // namespace vor::disk_adt
