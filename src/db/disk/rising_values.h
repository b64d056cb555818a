// Columns whose values ascend from row to row, as order numbers and times do, except for a few
// strays: rows with values within bounds then lie between two ids.
//
// This is learnt by reading all rows of a column, and kept in memory only.

#pragma once

#include <algorithm>
#include <vector>

#include "db/disk/index.h"
#include "disk_adt/damage_watch.h"
#include "disk_adt/home_walk.h"
#include "disk_adt/tree_cursor.h"

namespace vor::db::disk {

template <class T>
class rising_values {
public:
    using entry = field_sv<T>;

    // rows: the column's, which must outlive this object.
    explicit rising_values(const disk_adt::tree_core& rows) : rows(rows) {}

    // To be called before a row gets a value.
    void forget_from(u64 id) {
        if (ascends_to < id) return;
        ascends_to = id - 1;
        while (!strays.empty() && strays.back().row_id >= id) strays.pop_back();
    }

    // The range of ids with these rows: see tab_tables.h. The index must be a tree.
    bool find_stretch(const index<T>& idx, const bounds<T>& within, u64 last_id, bool learn,
                      row_stretch& out);

private:
    bool add_stray(const entry& row);
    bool is_stray(u64 id) const {
        return std::ranges::binary_search(strays, id, {}, &entry::row_id);
    }
    bool learn_order(u64 last_id);

    const disk_adt::tree_core& rows;
    u64 ascends_to = 0;         // up to this id, values never descend except for strays
    std::vector<entry> strays;  // by ascending ids; some may have been deleted since
    u64 learnt_from = 0;        // the store's version at the last attempt
};

// False if there are too many for a column that ascends.
template <class T>
bool rising_values<T>::add_stray(const entry& row) {
    if (strays.size() > 8 + row.row_id / 256) return false;
    strays.push_back(row);
    ascends_to = row.row_id;
    return true;
}

template <class T>
bool rising_values<T>::find_stretch(const index<T>& idx, const bounds<T>& within, u64 last_id,
                                    bool learn, row_stretch& out) {
    // So few new rows are read even without learn: it takes no time.
    constexpr u64 a_few = 1000;
    learn |= last_id - ascends_to < a_few;
    if (ascends_to < last_id && !(learn && learn_order(last_id))) return false;
    row_stretch all{last_id + 1, 0};
    const auto add = [&](u64 id) {
        all.first = std::min(all.first, id);
        all.last = std::max(all.last, id);
    };
    u64 n = 1;  // entries to read from each end of the index: one of them is no stray
    for (const entry& stray : strays) {
        if (!within.has(stray.value)) continue;
        add(stray.row_id);
        ++n;
    }
    for (const bool from_end : {false, true}) {
        adt::vector<u64> ids;
        idx.entries(within, n, from_end, ids);
        for (const u64 id : ids) add(id);
    }
    out = all;
    return true;
}

// Stops where too many values are less than an earlier one. The next attempt, after the column has
// changed, continues there.
template <class T>
bool rising_values<T>::learn_order(u64 last_id) {
    const u64 now = rows.store().version();
    if (!now || now == learnt_from) return false;  // don't learn what may be rolled back
    learnt_from = now;
    const disk_adt::damage_watch damage;
    const auto id = [](const u8* row) { return disk_adt::get_field<u64>(row, 0); };
    entry greatest, e;
    using order = disk_adt::tree_cursor::order;
    disk_adt::tree_cursor known(rows, order::descending), at(rows);
    known.seek([&](const u8* row) { return id(row) <= ascends_to; });
    while (known.entry() && is_stray(id(known.entry()))) known.next();
    bool is_first = !known.entry();
    if (!is_first) disk_adt::get_entry(known.entry(), greatest);

    const auto ascends = [&] {
        if (!is_first && adt::order<T>::cmp(e.value, greatest.value) < 0) return add_stray(e);
        ascends_to = e.row_id;
        greatest = e;
        is_first = false;
        return true;
    };
    // As long as each row is at home, the file is faster to read than the tree.
    const u64 homes = std::min(disk_adt::homes(rows), last_id);
    disk_adt::home_walk home(rows, ascends_to + 1, std::max(ascends_to, homes));
    bool all = true;
    while (all && home.next()) {
        disk_adt::get_entry(home.entry(), e);
        if (e.row_id != home.id()) break;
        all = ascends();
    }
    const disk_adt::whole_walk once(rows.store());
    if (all) at.seek([&](const u8* row) { return id(row) > ascends_to; });
    for (; all && at.entry(); at.next()) {
        disk_adt::get_entry(at.entry(), e);
        all = ascends();
    }
    if (damage.met()) {
        forget_from(1);
        return false;
    }
    if (all) ascends_to = last_id;
    return all;
}

}  // namespace vor::db::disk
