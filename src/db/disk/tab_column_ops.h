// The entries of the per-type tables for one type of values. tab_tables.h says what each does.
//
// Declarations alone: column_type.h has the bodies, which are compiled once for each type.

#pragma once

#include "db/disk/tab_tables.h"

namespace vor::db::disk {

template <class T>
struct tab_column_ops {
    static bool open(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt, u16 cache_level);
    static std::unique_ptr<column_builder> builder(const adt::string::xstring& path,
                                                   const fd_opt& opt);
    static tab_fd::stores files(tab_fd& fd);
    static void reload(tab_fd& fd);
    static u64 size(tab_fd& fd);

    static bool insert(tab_fd& fd, const val& v);
    static bool undo_insert(tab_fd& fd);
    static bool update(tab_fd& fd, u64 id, const val& v);
    static bool update_rows(tab_fd& fd, const row_order& rows, const dataset::col& values);
    static bool delete_rows(tab_fd& fd, const adt::vector<u64>& ids);
    static bool reinsert(tab_fd& fd, u64 id, const val& v);

    static bool select(tab_fd& fd, op_type op, const val& a, const val& b, adt::vector<u64>& out);
    static bool select_few(tab_fd& fd, const bounds<val>& within, portion wanted,
                           adt::vector<u64>& out);
    static bool find_stretch(tab_fd& fd, const bounds<val>& within, bool learn, row_stretch& out);
    static bool read(tab_fd& fd, u64 id, val& out);
    static u64 read_rows(tab_fd& fd, const row_order& rows, cells_at out);
};

}  // namespace vor::db::disk
