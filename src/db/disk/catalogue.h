// The catalogue of a database (its tables) or of a table (its columns), and the undo record that
// makes each change of it whole or absent. Both levels use the same two files; only the details
// behind a name differ.
//
//   meta             4096 slots of equal length; a slot whose first byte is 0 is free
//     0     name, 256 bytes: zero-filled, no NUL behind a name of full length
//     256   details: nothing for a table, 26 bytes for a column
//             size code | sign | type | allow_repeat | allow_inc | allow_null | range_full |
//             range_ate_f | dis_ate_u | dis_ate_r | u64 min | u64 max
//           of a text column only the first 6 bytes mean anything, the others keep what they held
//
//   meta.undo.log    one record, at the start of the file
//     0     op code, three times: 1 new, 2 rename, 3 drop, 4 alter, 5 install. Anything else
//           than three equal bytes above 0: nothing to repair
//     3     u64 slot
//     11    name that the slot had (rename, drop)
//     267   details that the slot had (alter)
//     293   end; behind it the database keeps its journal (disk_adt/journal.h)
//
// A change arms the record, does its work on slot and files, then writes the finished mark. Opening
// a catalogue whose record is armed undoes a new, rename or alter and completes a drop or install.
// Each of these steps is on the device before the next one begins, and so is all that was done
// before the change.

#pragma once

#include <exception>

#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/disk/fd_opt.h"
#include "db/types.h"
#include "disk_adt/rec_file.h"

namespace vor::db::disk {

using adt::string::xstring;
using adt::string::xstring_view;

class catalogue {
public:
    static constexpr u64 none = ~u64{0};
    static constexpr u64 slot_count = 4096;
    static constexpr u64 name_length = 256;
    static constexpr u64 column_details = 26;

    enum class op : u8 { finished, make, rename, drop, alter, install };

    // What repair does to the files behind a name.
    struct owner {
        virtual void move_files(const xstring& from, const xstring& to) = 0;
        virtual void remove_files(const xstring& name) = 0;
        virtual void bring_back_files(const xstring&) {}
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
    static bool is_cut(const xstring& dir);  // that of a database
    // In a directory that has none; never empties one that appeared meanwhile. The names are those
    // of tables.
    bool create(const adt::vector<xstring>& names = {});
    // Repairs, then reads the slots. On false, failure() says which file can't be used, and why.
    bool open(owner& files);
    xstring failure() const;

    const adt::vector<slot>& used() const { return slots; }  // by index
    const slot* find(const xstring_view& name) const;

    // Each is one write to the file, answered with false when it failed.
    bool write(u64 index, const xstring_view& name, const u8* details);
    bool rename(u64 index, const xstring_view& name);
    bool clear(u64 index);
    [[nodiscard]] bool sync() const { return meta.sync(); }

    // A change that is under way. Every return from its scope writes the finished mark, so a
    // refused change never leaves the record armed. An exception leaves files half-way: the record
    // stays, the next opening repairs, and until then no other change begins.
    class change {
    public:
        // name: the one to be changed; for a new one, any. False when it has no slot (or none is
        // free).
        // Nothing needs to last of a table that isn't registered yet. wanted: the slot of a new
        // one; none takes the first that is free.
        change(catalogue& c, op code, const xstring_view& name, bool lasts = true,
               u64 wanted = none);
        ~change();
        change(const change&) = delete;
        change& operator=(const change&) = delete;

        explicit operator bool() const { return slot != none; }
        [[nodiscard]] bool finish();
        void leave_to_repair();

        u64 slot = none;

    private:
        catalogue& owner;
        const bool lasts;
        const int exceptions = std::uncaught_exceptions();
    };

    // A change was left to the repair: the files don't fit together.
    bool is_half_way() const { return half_way; }

private:
    bool read_slots();
    bool repair(owner& files);
    bool put_right(const u8* record, owner& files);
    bool arm(op code, u64 index, const slot* before);
    bool disarm();
    bool refuse_file(const char* file) const;  // for what errno says
    bool sync_new(op code, const xstring_view& name) const;
    u64 free_slot(u64 wanted) const;

    xstring dir;
    u64 detail_length;
    xstring failed;
    bool half_way = false;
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
