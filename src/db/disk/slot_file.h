// The file of a direct-mapped index: maps each value that an integer column may hold to its row.
//
//   column.ih   a slot for each value from the column's min to below its max, min first:
//               u64 row id, 0 when no row has the value
//               | value - min, in the type's width, zeros behind it
//
// Slots beyond the end of the file are empty. In emptied ones, the second field is the column's max
// + 1; nothing reads it.
//
// The file is not journalled: it is rebuilt from the column's rows whenever it may differ.

#pragma once

#include <algorithm>
#include <type_traits>

#include "adt/vector.h"
#include "db/disk/fd_opt.h"
#include "disk_adt/rec_file.h"
#include "util/threshold.h"

namespace vor::db::disk {

struct value_slot {
    u64 row_id = 0;
    u64 number = 0;
};

class slot_file {
public:
    [[nodiscard]] bool open(const adt::string::xstring& path);

    // False: what couldn't be read appears empty and counts as damage (disk_adt/damage_watch.h).
    bool read(u64 first, value_slot* to, u64 count) const;
    u64 row_at(u64 n) const;
    u64 end() const { return slots; }  // in the file

    [[nodiscard]] bool write(u64 n, const value_slot& slot);
    [[nodiscard]] bool clear();

    // take_back() undoes what was written since begin(). False if it can't: there was too much of
    // it, or the file has been replaced since.
    void begin();
    [[nodiscard]] bool take_back();

private:
    struct change {
        u64 n;
        value_slot before;
    };
    static inline util::threshold most_changes{"slots that can be put back", 65536, 2};

    bool put(u64 n, const value_slot& slot);

    disk_adt::rec_file file;
    u64 slots = 0;
    bool reversible = false;
    adt::vector<change> changes;  // while they are reversible
};

// Writes such a file from slots in ascending order.
class slot_writer {
public:
    explicit slot_writer(const adt::string::xstring& path);
    ~slot_writer();  // removes the file unless finish() returned true
    slot_writer(const slot_writer&) = delete;
    slot_writer& operator=(const slot_writer&) = delete;

    [[nodiscard]] bool put(u64 n, const value_slot& slot);
    [[nodiscard]] bool finish();

private:
    bool flush();

    const adt::string::xstring path;
    disk_adt::rec_file file;
    adt::vector<value_slot> block;  // from slot `first` on
    u64 first = 0;
    u64 used = 0;
    bool sound;
    bool done = false;
};

// Which slot each value of a column has.
template <class T>
class slot_range {
public:
    explicit slot_range(const fd_opt& column)
        : min(static_cast<T>(column.min)), max(static_cast<T>(column.max)) {}

    u64 size() const { return max > min ? std::min(distance(max), addressable) : 0; }
    bool has(const T& v) const { return v >= min && distance(v) < size(); }

    // How far a value that isn't below min lies above it.
    u64 distance(const T& v) const { return static_cast<u64>(v) - static_cast<u64>(min); }
    T value(u64 n) const { return static_cast<T>(static_cast<u64>(min) + n); }

    static value_slot taken(u64 n, u64 row_id) { return {row_id, in_width(n)}; }
    value_slot emptied() const { return {0, in_width(static_cast<u64>(max) + 1)}; }

    const T min;
    const T max;

private:
    static constexpr u64 addressable = (u64{1} << 63) / sizeof(value_slot);
    static u64 in_width(u64 n) { return static_cast<std::make_unsigned_t<T>>(n); }
};

}  // namespace vor::db::disk
