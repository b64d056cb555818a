// The catalogue of a database (its tables) or of a table (its columns), and the undo record that
// makes each change of it atomic. Both levels use the same two files; only the details behind a
// name differ.
//
//   meta             4096 slots of equal length; a slot whose first byte is 0 is free
//     0     name, 256 bytes: zero-filled, no NUL behind a name of full length
//     256   details: nothing for a table, 26 bytes for a column
//             size code | sign | type | allow_repeat | allow_inc | allow_null | range_full |
//             range_ate_f | dis_ate_u | dis_ate_r | u64 min | u64 max
//           of a text column only the first 6 bytes mean anything, the others keep what they held
//
//   meta.undo.log    one record, at the start of the file
//     0     op code, three times: 1 new, 2 rename, 3 drop, 4 alter, 5 install. Anything but
//           three equal bytes above 0: nothing to repair. The first is cleared alone, the others
//           once that is on the device
//     3     u64 slot
//     11    name that the slot had (rename, drop)
//     267   details that the slot had (alter)
//     293   end; in a database, the journal follows (disk_adt/journal.h)
//
// A change arms the record, does its work on slot and files, then disarms the record. Opening a
// catalogue whose record is armed undoes a new, rename or alter and completes a drop or install; so
// does a change that fails on the way. Each of these steps is on the device before the next one
// begins, and so is all that was done before the change.

#pragma once

#include <functional>

#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/disk/fd_opt.h"
#include "db/types.h"
#include "disk_adt/rec_file.h"

namespace vor::db::disk {

using adt::string::xstring;
using adt::string::xstring_view;

enum class catalogue_op : u8 { finished, make, rename, drop, alter, install };

class catalogue {
public:
    using op = catalogue_op;
    static constexpr u64 none = ~u64{0};
    static constexpr u64 slot_count = 4096;
    static constexpr u64 name_length = 256;
    static constexpr u64 column_details = 26;

    // Repairs the files behind a name after a change that stopped half-way. False: it failed;
    // calling it again continues.
    struct owner {
        // False: nothing is synced, as for a table that isn't registered yet.
        bool lasts = true;

        // For a change that began in this process: the files are still open.
        std::function<void()> close_files = [] {};

        virtual bool move_files(const xstring& from, const xstring& to) = 0;
        virtual bool remove_files(const xstring& name) = 0;
        virtual bool bring_back_files(const xstring&) { return true; }
        virtual bool install_files() { return true; }

    protected:
        ~owner() = default;
    };

    struct slot {
        u64 index;
        xstring name;
        u8 details[column_details];
    };

    catalogue(const xstring& dir, u64 detail_length);

    static bool exists(const xstring& dir);
    static bool is_cut(const xstring& dir);  // whether a database's catalogue is truncated
    // For a directory that has none; never empties one that appeared meanwhile. names: the tables
    // that it lists.
    bool create(const adt::vector<xstring>& names = {});
    // Repairs, then reads the slots. On false, failure() says which file can't be used, and why.
    bool open(owner& files);
    xstring failure() const;

    const adt::vector<slot>& used() const { return slots; }  // by index
    const slot* find(const xstring_view& name) const;

    // Each is one write to the file; false if it failed.
    bool write(u64 index, const xstring_view& name, const u8* details);
    bool rename(u64 index, const xstring_view& name);
    bool clear(u64 index);
    [[nodiscard]] bool sync() const { return meta.sync(); }

    // Changes a name and the files behind it: work(slot) does it while the record is armed. name:
    // the one to be changed or made; unused by an install. wanted: the slot of a new one; none
    // takes the first that is free.
    //
    // False: it was refused, and nothing has changed. If anything stops it on the way, even lack of
    // memory, the repair that the next opening would do is done at once; so a drop or an install
    // that has begun succeeds. If even that fails, the catalogue is half-way.
    bool change(op code, const xstring_view& name, owner& files,
                const std::function<bool(u64 slot)>& work, u64 wanted = none);

    // The slots and the files, which are closed, don't match. go_on() retries the repair; the next
    // opening does, too.
    bool is_half_way() const { return armed != op::finished; }
    bool go_on(owner& files);

private:
    bool read_slots();
    bool repair(owner& files);
    bool put_right(const u8* record, owner& files);
    u64 begin(op code, const xstring_view& name, bool lasts, u64 wanted);
    bool finish(bool lasts);
    bool arm(op code, u64 index, const slot* before);
    bool disarm(bool lasts);
    bool refuse_file(const char* file) const;  // prints errno
    bool sync_new(op code, const xstring_view& name) const;
    u64 free_slot(u64 wanted) const;

    xstring dir;
    u64 detail_length;  // 0: the names are those of tables
    xstring failed;
    op armed = op::finished;  // what the record says
    disk_adt::rec_file meta;
    disk_adt::rec_file log;
    adt::vector<slot> slots;
};

// What a column's details say.
struct column_def {
    val_info type;
    fd_opt opt;
};
void pack(const column_def& column, u8* details);
column_def unpack(const u8* details);

}  // namespace vor::db::disk
