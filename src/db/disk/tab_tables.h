// Operations on a column whose type is known only at run time: a table for each operation, an entry
// for each of the twenty types.
//
//   tab_tables::ins_fd_fn_t[fd.type](fd, value)
//
// Tables call these through the operations of tab_fd.
//
// Entries take the column's lock themselves, exclusively. Values must have the column's own type
// (val_to_column converts them); NULL is refused. An entry that returns false has changed nothing,
// unless a write failed: then the commit unit rolls everything back.

#pragma once

#include <array>
#include <memory>

#include "db/disk/tab_fd.h"

namespace vor::db::disk {

// The value in the column's type: v itself, or converted into room. Null if it doesn't fit.
inline const val* as_column(const val& v, val_info type, val& room) {
    if (v.info() == type) return &v;
    return val_to_column(v, type, room) == fit::taken ? &room : nullptr;
}

// One value of an expression's result, converted to T. False if it doesn't fit.
template <class T>
bool value_at(const dataset::col& values, u64 at, T& v) {
    val room;
    const val* cell = as_column(values.val_at(at), column_type<T>::info, room);
    if (cell) v = static_cast<T>(*cell);
    return cell;
}

struct tab_tables {
    template <class fn>
    using table = std::array<fn*, column_type_count>;

    // ---- The column as a whole

    // Opens the files at fd.path, creating what is missing, and sets fd.field, vi and type. Missing
    // rows or a missing index are rebuilt from the other. False, after a message, if that isn't
    // possible.
    static const table<bool(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt, u16 cache_level)>
        from_fd_fn_t;

    // Builds new content for a column of this type, beside the files at path (column_builder.h).
    static const table<std::unique_ptr<column_builder>(const adt::string::xstring& path,
                                                       const fd_opt& opt)>
        build_fd_fn_t;

    // The objects that hold its files: the row tree's and the index's.
    static const table<tab_fd::stores(tab_fd& fd)> stores_fd_fn_t;

    // To be called after the stores' files were replaced: warms the trees and sets last_id to the
    // greatest row id present.
    static const table<void(tab_fd& fd)> reload_fd_fn_t;

    static const table<u64(tab_fd& fd)> size_fd_fn_t;  // number of rows

    // ---- Rows

    // A new row with the id last_id + 1. False when a unique column holds the value already.
    static const table<bool(tab_fd& fd, const val& v)> ins_fd_fn_t;

    // Removes the newest row; the next one gets its id. True on an empty column.
    static const table<bool(tab_fd& fd)> uins_fd_fn_t;

    static const table<bool(tab_fd& fd, u64 id, const val& v)> ubid_fd_fn_t;

    // Many rows, by ascending ids. On false, the enclosing unit must not be committed.
    // An update gives row pick.id the value pick.at. Only in a column that allows repeats.
    static const table<bool(tab_fd& fd, const row_order& rows, const dataset::col& values)>
        ubic_fd_fn_t;
    static const table<bool(tab_fd& fd, const adt::vector<u64>& ids)> dbic_fd_fn_t;

    // Puts a deleted row back under its old id.
    static const table<bool(tab_fd& fd, u64 id, const val& v)> rins_fd_fn_t;

    // ---- Reading

    // The ids of the rows that fulfil a condition. False, with out untouched, if there are none;
    // only first_k and last_k return true on an empty column.
    static const table<bool(tab_fd& fd, op_type op, const val& a, const val& b,
                            adt::vector<u64>& out)>
        sel_fd_sfn_t;

    // Some of the ids of the rows whose values lie within bounds, in value order. Returns whether
    // these are all (index::few).
    static const table<bool(tab_fd& fd, const bounds<val>& within, portion wanted,
                            adt::vector<u64>& out)>
        few_fd_sfn_t;

    // For a column whose values ascend from row to row, except for a few: the range of ids that
    // contains every row with a value within bounds. False if the values don't ascend, or that
    // isn't known; with learn, rows that were not examined yet are examined first.
    static const table<bool(tab_fd& fd, const bounds<val>& within, bool learn, row_stretch& out)>
        stretch_fd_sfn_t;

    // One cell. For an id that the column lacks: false, and the type's default value.
    static const table<bool(tab_fd& fd, u64 id, val& out)> sbid_fd_fn_t;

    // Many cells in one walk. Returns how many of the rows the column has; the others get the
    // type's default value.
    static const table<u64(tab_fd& fd, const row_order& rows, cells_at out)> sbic_fd_fn_t;
};

}  // namespace vor::db::disk
