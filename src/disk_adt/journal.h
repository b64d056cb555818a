// The changes of finished operations that the record files don't hold yet.
//
// Record stores change their records in memory. When an operation ends, all its changes are written
// here as one unit, before it is reported as successful; the record files follow later, in flush().
// A killed process therefore loses no finished operation and leaves none half done: the next open()
// replays the units.
//
// The journal begins at offset 293 of its file, after the catalogue's undo record:
//
//   unit      u64 key | u64 length of the sections | sections | u64 checksum of key and sections
//   section   u32 number of the file | u32 length of its name | name | u64 record length
//             | u64 head word | runs
//   run       u64 position after the head word | u64 length | bytes
//
// A run of length 0 ends its section. Only a file's first section has the name, relative to the
// journal's directory. The key is random and changes whenever the journal starts over: old units
// past the end have another key, and a partly written unit has a wrong checksum. Runs hold the new
// bytes themselves, so replaying units that the files already hold is harmless.
//
// A unit is not synced when its operation ends, so a power cut can lose the last ones. But the
// record files never get ahead of the journal on the device: the journal is synced before its
// changes are written to them, and they are synced before it starts over. After the sync for a
// flush, a mark is appended, which is a unit without sections: damage before that can't be due to a
// lost write, and open() fails.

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
    // A longer journal should be flushed; low_limit applies when there is no write cache.
    static inline util::threshold limit{"journal", 64ul << 20, 4000};
    static inline util::threshold low_limit{"journal without a write cache", 4ul << 20, 1000};

    // False: nothing waits for the device. Code that clears it must sync all files itself before
    // they are relied on.
    bool lasts = true;

    journal() = default;
    ~journal();  // closes
    journal(const journal&) = delete;
    journal& operator=(const journal&) = delete;

    // Opens or creates the file and replays the units of an earlier process. Call before opening
    // any store below this directory. False: a message was printed, and no store may be opened.
    [[nodiscard]] bool open(const adt::string::xstring& path);
    bool is_open() const { return file.is_open(); }

    // Ends the operations of all these stores, at any nesting depth, with one unit. False (a store
    // had failed, the disk is full): all their changes were rolled back. Threads may call it
    // concurrently, each with its own stores.
    [[nodiscard]] bool commit(node_store* const* stores, u64 count);
    void drop(node_store* const* stores, u64 count);  // rolls everything back

    // Roughly how many bytes their operations so far will add to the journal.
    u64 gathered(node_store* const* stores, u64 count);

    // Brings the record files up to date and starts the journal over. Touches every store: no open
    // operation may have changed anything, and none may begin meanwhile. Threads that read a store
    // under its lock (node_store::used_under) are safe; at_work is the store whose lock the caller
    // holds, or null. A no-op when nothing was committed since the last flush. Call before a
    // store's file is renamed, replaced or removed (closing a store does). False: the journal keeps
    // what the files lack.
    [[nodiscard]] bool flush(const node_store* at_work = nullptr);

    // Call when memory is short: a clock hand goes round the frames of all idle stores and of those
    // that the caller uses, and frees what was not used lately. Any thread may call it at any time;
    // at_work is the store that it works on, or null.
    void make_room(node_store* at_work);

    // Whether to flush between two statements: the journal is long, or found no room to grow.
    bool wants_flush() const;
    bool must_flush() const;  // it is far too long, or its changes take memory that others need

    // Puts all finished operations on the device. Takes no lock. Once a sync has failed, returns
    // false until the next open().
    [[nodiscard]] bool sync();

    // Call when that file could not be synced. What reached the device is unknown, and a retry
    // would succeed without writing the rest: from now on nothing is committed or flushed, until
    // the next open() replays everything. Prints errno. Always returns false.
    bool distrust(const adt::string::xstring& file);

    // False, after a message: only the next open() can bring the record files up to date.
    bool is_usable() const;

    // Flushes and truncates the file to the catalogue's part. All stores must be closed.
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
    bool begin_anew(u64 most = limit);                    // most: bytes that the file may keep
    bool admits(const adt::string::xstring& file) const;  // whether a store may use it
    void sweep(const node_store* at_work);
    void enter(node_store* store);
    void leave(node_store* store);

    std::mutex lock;
    adt::string::xstring path;
    u64 dir_len = 0;  // of path's directory with its slash: file names begin there
    rec_file file;
    std::atomic<u64> end = begin;  // where the next unit goes
    std::atomic<u64> synced = begin;
    u64 sent = begin;                   // up to here it is on the way to the device
    std::atomic<bool> crowded = false;  // there was no room for a unit or for what it changes
    u64 key = 0;
    u32 named = 0;                    // files that got a number since the journal started over
    std::atomic<bool> stuck = false;  // holds changes of a store that closed without writing them
    std::atomic<bool> distrusted = false;
    std::atomic<bool> has_broken = false;  // a store that can't be used
    adt::vector<node_store*> stores;
    u64 hand = 0;            // of the clock: the store that it has reached
    adt::vector<u8> buffer;  // of the unit that is being written
};

}  // namespace vor::disk_adt
