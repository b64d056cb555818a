// The files of a column, and which names may become files.
//
// All files of a column carry its path prefix (database directory / table / column) and a suffix:
//
//   .dt .us   row tree: records, free slots           .ix .iu   ordered index: records, free slots
//   .ih       direct-mapped index
//
// and each of them + ".undo.log", which is called ".undo.log.bak" while it is replayed.
//
// Two more endings come and go:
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

// A file name has at most 255 bytes, and a column's has room for ".dt.undo.log.bak".
inline constexpr u64 longest_table_name = 255;
inline constexpr u64 longest_column_name = 239;

// Whether a name can stand in a path: not empty, no "/" and no NUL byte, short enough for its
// longest file.
bool usable_column_name(const xstring_view& name);
// A table's directory must also stay apart from "." and ".." and from the files of the database
// itself.
bool usable_table_name(const xstring_view& name);

xstring path_of(const xstring_view& dir, const xstring_view& name);

// False when there is such a file or directory, and it couldn't be renamed.
bool rename_if_there(const xstring& from, const xstring& to);

// A missing file is no error in any of these: a column has only some of them.
namespace column_files {

// False when a file that exists couldn't be renamed: those already moved have then been moved back.
bool rename(const xstring& from, const xstring& to);
bool remove(const xstring& prefix);  // also what an interrupted change left under this prefix

bool set_aside(const xstring& prefix);     // to .will_delete; like rename on failure
bool bring_back(const xstring& prefix);    // .will_delete files replace what stands in their place
bool remove_aside(const xstring& prefix);  // false: errno tells why some are still there

// Whether there is any of them, and one of those that the others are made from.
bool exist(const xstring& prefix);
bool hold_rows(const xstring& prefix);
xstring fault_of(const xstring& prefix);  // the first that can't be opened, and why

bool remove_new(const xstring& prefix);  // false: as remove_aside
// Puts the .new files in place of closed ones, the old ones' undo logs going first.
bool install_new(const xstring& prefix);

}  // namespace column_files

// What an interrupted change may have left in a table's directory.
struct leftovers {
    adt::vector<xstring> with_new;    // columns that have .new files, each once
    adt::vector<xstring> with_aside;  // columns that have .will_delete files
};
bool find_leftovers(const xstring& dir, leftovers& found);  // false: nobody can read it

// An open directory.
struct close_dir {
    void operator()(DIR* dir) const { ::closedir(dir); }
};
using dir_handle = std::unique_ptr<DIR, close_dir>;

// The columns whose rows or index lie there, some of them twice.
adt::vector<xstring> columns_in(const xstring& dir);

using util::sync_dir;
// The directory and its files whose names end so are on the device.
bool sync_files(const xstring& dir, const char* end);
bool sync_files(const adt::vector<xstring>& dirs, const char* end);

// A table's directory that isn't part of the database yet, or any more, has the sticky bit although
// only its owner may write there: what a killed process leaves so may go, any other directory may
// hold somebody's data, as after "chmod -R 1770 qdb".
inline constexpr u32 unfinished = 01000;
bool is_unfinished(const xstring& path);
void mark_unfinished(const xstring& path, bool on);

// Root may have made some of the files, and in a directory like /tmp only its owner can move and
// remove those of others. Whether this process can do it to all that lies there, and to this file
// or directory itself. False: errno tells why.
bool can_be_emptied(const xstring& dir);
bool can_be_moved(const xstring& path);

// Removes a directory with everything in it, asking for no memory. True when it is gone.
bool remove_tree(const xstring& path);

}  // namespace vor::db::disk
