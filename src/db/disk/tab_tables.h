// Operations on a column whose type is known only at run time: a table for each operation, an entry
// for each of the twenty types.
//
//   tab_tables::ins_fd_fn_t[fd.type](fd, value)
//
// Tables use tab_fd, whose operations are these by name.
//
// Entries take the column's lock themselves, exclusively. Values are of the column's own type
// (val_to_column has seen to that); a NULL is refused. What answers false has changed nothing,
// unless a write failed: then the commit unit takes everything back.

#pragma once

#include <array>
#include <memory>

#include "db/disk/tab_fd.h"

namespace vor::db::disk {

// The value as its column takes it: itself, or converted into room. Null when it doesn't fit.
inline const val* as_column(const val& v, val_info type, val& room) {
    if (v.info() == type) return &v;
    return val_to_column(v, type, room) == fit::taken ? &room : nullptr;
}

// The value for a place in the result of an expression. False when it doesn't fit.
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

    // Opens the files at fd.path, creating what is missing, and sets fd.field, vi and type. An
    // index that is missing beside rows is built anew. False, after a message, when that isn't
    // possible.
    static const table<bool(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt, u16 cache_level)>
        from_fd_fn_t;

    // A new content for a column of this type, beside the files at path (see column_builder.h).
    static const table<std::unique_ptr<column_builder>(const adt::string::xstring& path,
                                                       const fd_opt& opt)>
        build_fd_fn_t;

    // What holds its files: the row tree's and the index's.
    static const table<tab_fd::stores(tab_fd& fd)> stores_fd_fn_t;

    // To be called after the stores got other files: warms the trees and sets last_id to the
    // greatest row id present.
    static const table<void(tab_fd& fd)> reload_fd_fn_t;

    static const table<u64(tab_fd& fd)> size_fd_fn_t;  // number of rows

    // ---- Rows

    // A new row with the id last_id + 1. False when a unique column holds the value already.
    static const table<bool(tab_fd& fd, const val& v)> ins_fd_fn_t;

    // Takes the newest row back; its id is the next to be handed out. True on an empty column.
    static const table<bool(tab_fd& fd)> uins_fd_fn_t;

    static const table<bool(tab_fd& fd, u64 id, const val& v)> ubid_fd_fn_t;

    // Many rows, by ascending ids. When these answer false, the unit around must not be committed.
    // Row pick.id gets value pick.at. Only in a column that allows repeats.
    static const table<bool(tab_fd& fd, const row_order& rows, const dataset::col& values)>
        ubic_fd_fn_t;
    static const table<bool(tab_fd& fd, const adt::vector<u64>& ids)> dbic_fd_fn_t;

    // Puts a deleted row back under its old id.
    static const table<bool(tab_fd& fd, u64 id, const val& v)> rins_fd_fn_t;

    // ---- Reading

    // The ids of the rows that fulfil a condition. False when there are none, with out untouched;
    // only first_k and last_k answer true on an empty column.
    static const table<bool(tab_fd& fd, op_type op, const val& a, const val& b,
                            adt::vector<u64>& out)>
        sel_fd_sfn_t;

    // Some of the ids of the rows whose values lie within bounds, in value order. Answers whether
    // these are all (index::few).
    static const table<bool(tab_fd& fd, const bounds<val>& within, portion wanted,
                            adt::vector<u64>& out)>
        few_fd_sfn_t;

    // Between which rows all those lie whose values are within bounds, if the values count up from
    // row to row, but for a few of them. False when they don't, or when that isn't known; with
    // learn, rows that nobody has looked at are.
    static const table<bool(tab_fd& fd, const bounds<val>& within, bool learn, row_stretch& out)>
        stretch_fd_sfn_t;

    // One cell. For an id that the column lacks: false, and the type's default value.
    static const table<bool(tab_fd& fd, u64 id, val& out)> sbid_fd_fn_t;

    // Many cells in one walk. Answers how many of the rows the column has; the others get the
    // type's default value.
    static const table<u64(tab_fd& fd, const row_order& rows, cells_at out)> sbic_fd_fn_t;
};

}  // namespace vor::db::disk
