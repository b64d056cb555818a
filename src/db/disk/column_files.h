// The files of a column, and which names may become files.
//
// All files of a column carry its path prefix (database directory / table / column) and a suffix:
//
//   .dt .us   row tree: records, free slots           .ix .iu   ordered index: records, free slots
//   .ih       direct-mapped index
//
// and each of them + ".undo.log", which is called ".undo.log.bak" while it is replayed.
//
// Two more suffixes are temporary:
//   .will_delete   the files of a column that is being replaced
//   .new           (.dt .us .ix .iu .ih) a column built beside the live one, not yet put in place

#pragma once

#include <dirent.h>

#include <memory>

#include "adt/vector.h"
#include "adt/xstring.h"
#include "util/new_file.h"

namespace vor::db::disk {

using adt::string::xstring;
using adt::string::xstring_view;

// A file name has at most 255 bytes; a column's leaves room for ".dt.undo.log.bak".
inline constexpr u64 longest_table_name = 255;
inline constexpr u64 longest_column_name = 239;

// Whether a name can be part of a path: not empty, no "/" and no NUL byte, short enough for its
// longest file name.
bool usable_column_name(const xstring_view& name);
// A table's name must also differ from "." and ".." and from the names of the database's own files.
bool usable_table_name(const xstring_view& name);

xstring path_of(const xstring_view& dir, const xstring_view& name);

// False if `from` exists but couldn't be renamed.
bool rename_if_there(const xstring& from, const xstring& to);

// A missing file is no error in any of these: a column has only some of them.
namespace column_files {

// False when a file that exists couldn't be renamed: those already moved have then been moved back.
bool rename(const xstring& from, const xstring& to);
bool remove(const xstring& prefix);  // also what an interrupted change left under this prefix

bool set_aside(const xstring& prefix);     // to .will_delete; like rename on failure
bool bring_back(const xstring& prefix);    // .will_delete files replace the current ones
bool remove_aside(const xstring& prefix);  // false: errno says why some are left

// Whether any of the files exist, and whether the rows can be read or rebuilt from them.
bool exist(const xstring& prefix);
bool hold_rows(const xstring& prefix);
xstring fault_of(const xstring& prefix);  // the first that can't be opened, and why

bool remove_new(const xstring& prefix);  // false: as remove_aside
// Replaces closed files by their .new ones, after removing the old undo logs.
bool install_new(const xstring& prefix);

}  // namespace column_files

// What an interrupted change may have left in a table's directory.
struct leftovers {
    adt::vector<xstring> with_new;    // columns that have .new files, each once
    adt::vector<xstring> with_aside;  // columns that have .will_delete files
};
bool find_leftovers(const xstring& dir, leftovers& found);  // false: dir can't be read

// An open directory.
struct close_dir {
    void operator()(DIR* dir) const { ::closedir(dir); }
};
using dir_handle = std::unique_ptr<DIR, close_dir>;

// The columns that have rows or an index there, some of them twice.
adt::vector<xstring> columns_in(const xstring& dir);

using util::sync_dir;
// Syncs the directory and its files whose names end with `end`.
bool sync_files(const xstring& dir, const char* end);
bool sync_files(const adt::vector<xstring>& dirs, const char* end);

// Marks a table's directory that is not yet, or no longer, part of the database: sticky, although
// only its owner may write there. What a killed process leaves marked can be removed; any other
// directory may hold data, as after "chmod -R 1770 qdb".
inline constexpr u32 unfinished = 01000;
bool is_unfinished(const xstring& path);
void mark_unfinished(const xstring& path, bool on);

// Whether this process can move and remove everything in a directory, and this file or directory
// itself. Root may have made some of the files, and in a directory like /tmp only its owner can
// move and remove those of other users. False: errno says why.
bool can_be_emptied(const xstring& dir);
bool can_be_moved(const xstring& path);

// Removes a directory with everything in it; never throws. True if it is gone.
bool remove_tree(const xstring& path);

}  // namespace vor::db::disk
