// One column: its rows in a persistent tree ordered by row id (files column.dt and column.us), and
// an index that finds them by value.
//
// Both hold an entry {row_id, value} for each row. The index is always changed first: its refusal
// keeps a unique column unique. An operation that returns false has changed nothing, unless a write
// failed; then the enclosing commit unit rolls everything back.
//
// Nothing here locks. Reads need the column's lock as much as changes do.

#pragma once

#include <algorithm>
#include <cstring>
#include <memory>

#include "db/disk/fd_opt.h"
#include "db/disk/idx_t.h"
#include "db/disk/rising_values.h"
#include "db/disk/row_order.h"
#include "db/disk/row_positions.h"
#include "db/disk/tab_fd.h"
#include "db/disk/uidx_h.h"
#include "db/val.h"
#include "disk_adt/tree_reads.h"
#include "util/settings.h"
#include "util/threshold.h"

namespace vor::db::disk {

template <class T>
class field_builder;

// If more than one row in this many is changed, a walk over a whole tree is faster than a search
// for each row.
inline util::threshold walk_to_update{"one row in so many is updated in a walk", 10, 1000};
inline util::threshold walk_to_delete{"one row in so many is deleted in a walk", 5, 1000};

template <class T>
class field : public type_fd {
public:
    using entry = field_sv<T>;
    using id_list = adt::vector<u64>;

    // Opens the files of a column, or creates them. Missing rows or a missing index are rebuilt
    // from the other. Null after a message.
    static std::unique_ptr<field> open(disk_adt::journal& log, const adt::string::xstring& column,
                                       const fd_opt& opt, u16 cache_level);
    field(std::unique_ptr<disk_adt::node_store> store, const fd_opt& opt, u16 cache_level);

    u64 size() const {
        const u64 n = rows.size();
        store().ease();  // opening a database calls this for every column
        return n;
    }
    disk_adt::node_store& store() const { return rows.store(); }

    // The rows, in the order of their ids.
    const disk_adt::tree_core& by_id() const { return rows; }

    // Selections by value are those of the index.
    index<T>& by_value() const { return *idx; }

    void cache(float ratio) override;

    // Removes all rows. last_id stays.
    bool clear() { return rows.clear() && idx->clear(); }

    // To be called after the stores' files were replaced.
    void reload();

    // ---- One row

    // A new row with the id last_id + 1.
    bool insert(const T& v);

    // Removes the newest row; the next one gets its id. True on an empty column.
    bool undo_insert();

    // Puts a deleted row back under its old id.
    bool reinsert(const entry& row);

    bool update(u64 id, const T& v);
    bool delete_by_id(u64 id);

    // ---- Many rows, in ascending id order. Each tree is changed in its own order, so that
    // neighbours are done together. On false, the enclosing unit must not be committed.

    // In a column that allows repeats. value_of(pick.at, v) gives the new values, or returns false.
    template <class source>
    bool update_rows(const row_order& picked, source value_of);

    // Ignores rows that don't exist.
    bool delete_rows(const id_list& ids);

    // False when there is no such row; v is the type's default value then.
    bool select_by_id(u64 id, T& v) const;

    // Calls put(place in the result, value) for each row of the list, with the type's default value
    // for a row that the column lacks. Returns how many it has.
    template <class sink>
    u64 select_by_id_continous(const row_order& wanted, sink put) const;

    // ---- The ids of rows that fulfil a condition

    // What any code of op_type.h selects. False when nothing is found, except for the first or last
    // k rows of an empty column.
    bool select(op_type op, const val& a, const val& b, id_list& out) const;

    // The first row of each value, found by skipping from value to value. False if there are no
    // rows or the index is known to be damaged.
    bool select_one_each(id_list& out) const;

    // Some of the rows with values within bounds, in value order: see index::few.
    bool select_few(const bounds<val>& within, portion wanted, id_list& out) const;

    // The range of ids that contains these rows, if the values ascend: see tab_tables.h.
    bool find_stretch(const bounds<val>& within, bool learn, row_stretch& out);

    // By position: from 1, in the order of the ids.
    bool select_nth(u64 n, id_list& out) const { return select_range(n, n, out); }
    bool select_first(id_list& out) const { return select_at(op_type::first, 0, 0, out); }
    bool select_last(id_list& out) const { return select_at(op_type::last, 0, 0, out); }
    bool select_all(id_list& out) const { return select_at(op_type::all, 0, 0, out); }
    bool select_range(u64 a, u64 b, id_list& out) const {
        return select_at(op_type::range, a, b, out);
    }
    bool select_first_k(u64 k, id_list& out) const {
        return select_at(op_type::first_k, k, 0, out);
    }
    bool select_last_k(u64 k, id_list& out) const { return select_at(op_type::last_k, k, 0, out); }

    // ---- For users of the library: tools/field_files.h

    // Replace the whole content with the values of a file (tools/value_file.h), which become the
    // rows 1, 2, 3, ..., or with the entries of an open stream, {row_id, value} in any order. An
    // empty source leaves the old content. False, with the column unchanged, if a write failed, a
    // unique column met a repeated value, or the stream has a row id twice or an impossible one.
    bool import_from(const adt::string::xstring& path);
    bool import_from(std::FILE* stream);
    bool export_to(std::FILE* stream) const;

    // ---- Changes of selected rows, also for users of the library: tools/field_changes.h

    template <class... operands>
    using change = bool(operands...);
    change<const T&> update_first, update_last, update_max, update_min;
    change<u64, const T&> update_nth, update_first_k, update_last_k, update_max_k, update_min_k;
    change<u64, u64, const T&> update_range;
    change<const T&, const T&> update_eq, update_gt, update_lt, update_ge, update_le;
    change<const T&, const T&, const T&> update_btw_lege, update_btw_ltge, update_btw_legt,
        update_btw_ltgt;
    change<> delete_first, delete_last, delete_max, delete_min;
    change<u64> delete_nth, delete_first_k, delete_last_k, delete_max_k, delete_min_k;
    change<u64, u64> delete_range;
    change<const T&> delete_eq, delete_gt, delete_lt, delete_ge, delete_le;
    change<const T&, const T&> delete_btw_lege, delete_btw_ltge, delete_btw_legt, delete_btw_ltgt;

private:
    using sorter = typename index<T>::sorter;
    sorter in_value_order() const { return sorter(util::external_sort_count, store().data_path()); }

    bool select_at(op_type op, u64 a, u64 b, id_list& out) const {
        return disk::select_at(rows, op, a, b, out);
    }

    // Bounds in the column's own type.
    struct typed_bounds {
        explicit typed_bounds(const bounds<val>& of)
            : lo(of.lo ? T(*of.lo) : T()),
              hi(of.hi ? T(*of.hi) : T()),
              within{of.lo ? &lo : nullptr, of.hi ? &hi : nullptr, of.above_lo, of.below_hi,
                     of.rows} {}
        typed_bounds(const typed_bounds&) = delete;

        const T lo, hi;
        const bounds<T> within;
    };

    bool check_index(const entry& row, bool is_there) const;
    void erase_from_index(const entry& row);
    bool erase(const entry& row);
    bool open_index(disk_adt::journal& log, const adt::string::xstring& column, u16 cache_level);
    bool repair();
    adt::string::xstring column_path() const;
    bool replace(field_builder<T>& content);

    disk_adt::row_tree<T> rows;
    std::unique_ptr<index<T>> idx;
    rising_values<T> rising{rows};
};

template <class T>
std::unique_ptr<field<T>> field<T>::open(disk_adt::journal& log, const adt::string::xstring& column,
                                         const fd_opt& opt, u16 cache_level) {
    const auto lost = [&] {
        std::printf("the column %s has lost a file that can't be rebuilt.\n", column.data);
        return nullptr;
    };
    // A direct-mapped index is rebuilt from the rows: if these are lost, that would erase it, too.
    if (is_direct_mapped<T>(opt) && !disk_adt::file_exists(column + ".dt") &&
        disk_adt::file_exists(column + ".ih"))
        return lost();
    auto store = disk_adt::node_store::open_store(log, column + ".dt", column + ".us",
                                                  disk_adt::row_tree<T>::rec_len);
    if (!store) return nullptr;
    auto opened = std::make_unique<field>(std::move(store), opt, cache_level);
    if (!opened->open_index(log, column, cache_level)) return nullptr;
    if (!opened->repair()) return lost();
    return opened;
}

template <class T>
field<T>::field(std::unique_ptr<disk_adt::node_store> store, const fd_opt& opt, u16 cache_level)
    : type_fd(opt), rows(std::move(store), cache_level) {
    last_id = disk_adt::last_row_id(rows);
}

template <class T>
bool field<T>::open_index(disk_adt::journal& log, const adt::string::xstring& column,
                          u16 cache_level) {
    if constexpr (column_type<T>::info.is_integer()) {
        if (is_direct_mapped<T>(*this)) {
            idx = std::make_unique<uidx_h<T>>(column, *this, rows);
            return true;
        }
    }
    if (allow_repeat) {
        idx = idx_t<T, false>::open(log, column, cache_level);
    } else {
        idx = idx_t<T, true>::open(log, column, cache_level);
    }
    return idx != nullptr;
}

// Its row file's name without ".dt".
template <class T>
adt::string::xstring field<T>::column_path() const {
    const adt::string::xstring& path = store().data_path();
    return {path.data, path.length - 3};
}

template <class T>
void field<T>::cache(float ratio) {
    rows.cache(ratio);
    idx->cache(ratio);
}

template <class T>
void field<T>::reload() {
    if (util::auto_cache) cache(util::auto_cache_ratio);
    last_id = disk_adt::last_row_id(rows);
    rising.forget_from(1);
}

// After a refused change: if the index lacks a row that exists, or has one that doesn't, its file
// is damaged, and the new value is not to blame. Always false.
template <class T>
bool field<T>::check_index(const entry& row, bool is_there) const {
    disk_adt::node_store* const file = idx->store();
    if (!file) return false;
    id_list found;
    idx->entries({&row.value, &row.value, false, false, {row.row_id, row.row_id}}, 1, false, found);
    if (is_there != (found.size != 0) && !file->has_failed()) file->report_damage();
    return false;
}

template <class T>
bool field<T>::insert(const T& v) {
    const entry row = {last_id + 1, v};
    return reinsert(row) || check_index(row, false);
}

template <class T>
bool field<T>::reinsert(const entry& row) {
    rising.forget_from(row.row_id);
    if (!idx->insert(row)) return false;
    if (!rows.insert(row)) {
        idx->delete_eq(row);
        return false;
    }
    last_id = std::max(last_id, row.row_id);
    return true;
}

template <class T>
bool field<T>::undo_insert() {
    const i64 newest = disk_adt::max_node(rows);
    if (newest == disk_adt::no_node) return true;
    const entry row = disk_adt::entry_at(rows, newest);
    if (!erase(row)) return false;
    last_id = row.row_id - 1;
    return true;
}

template <class T>
bool field<T>::update(u64 id, const T& v) {
    entry old = {id, {}};
    if (!select_by_id(id, old.value)) return false;
    if (std::memcmp(&old.value, &v, sizeof v) == 0) return true;

    rising.forget_from(id);
    const entry row = {id, v};
    if (!idx->update_eq(old, row)) return check_index(old, true);
    if (rows.replace(row)) return true;
    idx->update_eq(row, old);
    return false;
}

template <class T>
bool field<T>::delete_by_id(u64 id) {
    entry row = {id, {}};
    return select_by_id(id, row.value) && erase(row);
}

template <class T>
template <class source>
bool field<T>::update_rows(const row_order& picked, source value_of) {
    id_list ids;
    sorter before = in_value_order();
    sorter after = in_value_order();
    mem::idx_rsv<T> old, row;
    for (const row_pick& pick : picked) {
        old.row_id = row.row_id = pick.id;
        if (!value_of(pick.at, row.value) || !select_by_id(pick.id, old.value)) return false;
        if (std::memcmp(&old.value, &row.value, sizeof row.value) == 0) continue;
        rising.forget_from(pick.id);
        if (!rows.replace(row)) return false;
        if (adt::order<T>::cmp(old.value, row.value) == 0) {  // 0.0 and -0.0
            if (!idx->update_eq(old, row)) return false;
            continue;
        }
        ids.push_back(pick.id);
        if (!before.add(old) || !after.add(row)) return false;
    }
    if (disk_adt::row_set::fits(ids, size(), walk_to_update)) {
        return idx->update_rows(disk_adt::row_set(ids), after);
    }
    for (u64 i = 0; i < ids.size; ++i) {
        if (!before.next(old)) return false;
        if (!idx->delete_eq(old)) return check_index(old, true);
        if (!after.next(row) || !idx->insert(row)) return false;
    }
    return true;
}

template <class T>
bool field<T>::delete_rows(const id_list& ids) {
    if (disk_adt::row_set::fits(ids, size(), walk_to_delete)) {
        const disk_adt::row_set gone(ids);
        return idx->delete_rows(gone) && rows.erase_rows(gone);
    }
    sorter going = in_value_order();
    mem::idx_rsv<T> row;
    disk_adt::row_lookup by_id(rows);
    for (const u64 id : ids) {
        const u8* found = by_id.find(id);
        if (!found) continue;
        disk_adt::get_entry(found, row);
        if (!going.add(row)) return false;
    }
    mem::idx_rsv<T> some[disk_adt::row_tree<T>::ways_at_once];
    for (u64 done = 0, n; done < going.count(); done += n) {
        n = std::min(going.count() - done, std::size(some));
        for (u64 i = 0; i < n; ++i)
            if (!going.next(some[i])) return false;
        idx->approach(some, n);
        for (u64 i = 0; i < n; ++i) erase_from_index(some[i]);
    }
    for (u64 done = 0, n; done < ids.size; done += n) {
        n = std::min(ids.size - done, std::size(some));
        for (u64 i = 0; i < n; ++i) some[i].row_id = ids[done + i];
        rows.approach(some, n);
        for (u64 i = 0; i < n; ++i) rows.erase(some[i]);
    }
    return true;
}

// A unique index finds an entry by its value alone. If that belongs to another row, it stays.
template <class T>
void field<T>::erase_from_index(const entry& row) {
    adt::vector<entry> found;
    if (!idx->is_unique() || (idx->select_eq(row.value, found) && found[0].row_id == row.row_id)) {
        idx->delete_eq(row);
    }
}

template <class T>
bool field<T>::erase(const entry& row) {
    erase_from_index(row);
    return rows.erase(row);
}

template <class T>
bool field<T>::select_by_id(u64 id, T& v) const {
    const i64 node = disk_adt::find_node(rows, id);
    v = disk_adt::entry_at(rows, node).value;
    store().ease();
    return node != disk_adt::no_node;
}

template <class T>
template <class sink>
u64 field<T>::select_by_id_continous(const row_order& wanted, sink put) const {
    const u64 rows_of_a_block = disk_adt::frame_pool::frame_len / rows.rec_len;
    u64 present = 0;
    disk_adt::row_lookup by_id(rows);
    for (const row_pick& pick : wanted) {
        const row_pick* const next = &pick + 1;
        const bool alone = next == wanted.end() || next->id - pick.id >= rows_of_a_block;
        entry row;
        if (const u8* found = by_id.find(pick.id, alone)) {
            disk_adt::get_entry(found, row);
            ++present;
        }
        put(pick.at, row.value);
    }
    store().ease();  // many short reads in a row must not fill the memory
    return present;
}

template <class T>
bool field<T>::select(op_type op, const val& a, const val& b, id_list& out) const {
    const u64 n = static_cast<u64>(a);
    const selection& s = selection::of_code(op);
    const bool found = s.of == selection::by_position  ? select_at(op, n, static_cast<u64>(b), out)
                       : s.most == selection::one_each ? select_one_each(out)
                                                       : idx->select(op, T(a), T(b), n, out);
    store().ease();  // a condition can ask for thousands of values one by one
    return found;
}

template <class T>
bool field<T>::select_one_each(id_list& out) const {
    if (idx->is_unique()) return select_all(out);
    if (idx->store()->is_known_damaged()) return false;  // the caller may manage without it
    entry e;
    const auto is_another = [&](const u8* next) {
        if constexpr (std::floating_point<T>)
            if (e.value != e.value) return true;  // NaN equals nothing
        return adt::key_less(e.value, disk_adt::stored_entry<T>(next).value);
    };
    disk_adt::tree_cursor at(*idx->tree());
    for (at.seek_first(); at.entry(); at.leap(is_another)) {
        disk_adt::get_entry(at.entry(), e);
        out.push_back(e.row_id);
    }
    return out.size;
}

template <class T>
bool field<T>::select_few(const bounds<val>& within, portion wanted, id_list& out) const {
    const typed_bounds typed(within);
    const bool all = idx->few(typed.within, wanted, out);
    store().ease();
    return all;
}

template <class T>
bool field<T>::find_stretch(const bounds<val>& within, bool learn, row_stretch& out) {
    const typed_bounds typed(within);
    return idx->tree() && rising.find_stretch(*idx, typed.within, last_id, learn, out);
}

}  // namespace vor::db::disk
