#include "db/disk/column_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>

#include "algorithm/str.h"
#include "disk_adt/rec_file.h"
#include "util/new_file.h"
#include "util/side_by_side.h"

namespace vor::db::disk {

using algorithm::str::ends_with;

// With .will_delete, an undo log's name can be too long: no error if there is no such log.
bool rename_if_there(const xstring& from, const xstring& to) {
    return std::rename(from.data, to.data) == 0 || errno == ENOENT ||
           (errno == ENAMETOOLONG && !disk_adt::file_exists(from));
}

namespace {

constexpr const char* suffixes[] = {
    ".dt", ".dt.undo.log", ".dt.undo.log.bak", ".iu", ".iu.undo.log", ".iu.undo.log.bak",
    ".ix", ".ix.undo.log", ".ix.undo.log.bak", ".us", ".us.undo.log", ".us.undo.log.bak",
    ".ih", ".ih.undo.log"};

constexpr const char* tree_index[] = {".iu", ".iu.undo.log", ".ix", ".ix.undo.log"};

// Free slots before records: a kill in between leaves an empty stack beside the old tree, never an
// old stack beside the new one.
constexpr const char* built_suffixes[] = {".us", ".dt", ".iu", ".ix", ".ih"};

// The files that hold a column's rows or its index.
constexpr const char* sources[] = {".dt", ".ix", ".ih"};

constexpr const char* aside = ".will_delete";
constexpr const char* fresh = ".new";

bool usable(const xstring_view& name, u64 limit) {
    if (name.length == 0 || name.length > limit) return false;
    return !std::memchr(name.data, '/', name.length) && !std::memchr(name.data, 0, name.length);
}

// Renames (from + suffix + tail) to (to + suffix + new_tail) for all suffixes, or for none.
bool rename_all(const xstring& from, const char* tail, const xstring& to, const char* new_tail) {
    u64 done = 0;
    for (const char* suffix : suffixes) {
        if (!rename_if_there(from + suffix + tail, to + suffix + new_tail)) break;
        ++done;
    }
    if (done == std::size(suffixes)) return true;
    while (done--) rename_if_there(to + suffixes[done] + new_tail, from + suffixes[done] + tail);
    return false;
}

// Must not allocate: destructors use it. A name that is too long belongs to no file.
template <u64 n>
bool remove_all(const xstring& prefix, const char* const (&suffixes)[n], const char* tail) {
    char path[PATH_MAX];
    int fault = 0;
    for (const char* suffix : suffixes) {
        std::snprintf(path, sizeof path, "%s%s%s", prefix.data, suffix, tail);
        if (::unlink(path) != 0 && errno != ENOENT && errno != ENAMETOOLONG) fault = errno;
    }
    if (fault) errno = fault;
    return !fault;
}

void add_once(adt::vector<xstring>& list, const xstring_view& name) {
    for (const xstring& have : list) {
        if (have == name) return;
    }
    list.push_back(xstring(name));
}

}  // namespace

bool usable_column_name(const xstring_view& name) {
    return usable(name, longest_column_name);
}

bool usable_table_name(const xstring_view& name) {
    for (const char* taken :
         {".", "..", "meta", "meta.undo.log", "meta.undo.log.bak", "meta.temp", "meta.restored"}) {
        if (name == taken) return false;
    }
    return usable(name, longest_table_name);
}

xstring path_of(const xstring_view& dir, const xstring_view& name) {
    return dir + '/' + name;
}

namespace column_files {

bool rename(const xstring& from, const xstring& to) {
    return rename_all(from, "", to, "");
}

bool remove(const xstring& prefix) {
    remove_aside(prefix);
    remove_new(prefix);
    return remove_all(prefix, suffixes, "");
}

bool exist(const xstring& prefix) {
    for (const char* suffix : suffixes) {
        if (disk_adt::file_exists(prefix + suffix)) return true;
    }
    return false;
}

bool hold_rows(const xstring& prefix) {
    const auto has_root = [&](const char* suffix) {  // even an empty tree has one
        struct stat file;
        return ::stat((prefix + suffix).data, &file) == 0 && file.st_size >= i64{sizeof(i64)};
    };
    return has_root(".dt") || has_root(".ix");
}

// Keeps all files open at the same time, as the column would: the process may have too many.
xstring fault_of(const xstring& prefix) {
    disk_adt::rec_file files[std::size(suffixes)];
    for (u64 i = 0; i < std::size(suffixes); ++i) {
        const xstring path = prefix + suffixes[i];
        if (!files[i].open(path, disk_adt::rec_file::mode::existing) && errno != ENOENT)
            return path + ": " + std::strerror(errno);
    }
    return prefix + ": its files are damaged or missing";
}

bool set_aside(const xstring& prefix) {
    return rename_all(prefix, "", prefix, aside);
}

bool bring_back(const xstring& prefix) {
    // A direct-mapped column has no such files: they belong to the column that replaced it.
    if (disk_adt::file_exists(prefix + ".ih" + aside)) remove_all(prefix, tree_index, "");
    return std::all_of(std::begin(suffixes), std::end(suffixes), [&](const char* suffix) {
        return rename_if_there(prefix + suffix + aside, prefix + suffix);
    });
}

bool remove_aside(const xstring& prefix) {
    return remove_all(prefix, suffixes, aside);
}

bool remove_new(const xstring& prefix) {
    return remove_all(prefix, built_suffixes, fresh);
}

bool install_new(const xstring& prefix) {
    for (const char* suffix : built_suffixes) {
        const xstring file = prefix + suffix;
        if (disk_adt::file_is_missing(file + fresh)) continue;
        ::unlink((file + ".undo.log").data);
        if (!rename_if_there(file + fresh, file)) return false;
    }
    return true;
}

}  // namespace column_files

bool find_leftovers(const xstring& dir, leftovers& found) {
    const dir_handle handle(::opendir(dir.data));
    if (!handle) return false;
    while (const dirent* entry = ::readdir(handle.get())) {
        const xstring_view file(entry->d_name);
        for (const char* suffix : suffixes) {
            if (const xstring end = xstring(suffix) + fresh; ends_with(file, end)) {
                add_once(found.with_new, xstring_view(file.data, file.length - end.length));
            }
            if (const xstring end = xstring(suffix) + aside; ends_with(file, end)) {
                add_once(found.with_aside, xstring_view(file.data, file.length - end.length));
            }
        }
    }
    return true;
}

adt::vector<xstring> columns_in(const xstring& dir) {
    adt::vector<xstring> found;
    const dir_handle handle(::opendir(dir.data));
    while (const dirent* entry = handle ? ::readdir(handle.get()) : nullptr) {
        const xstring_view file(entry->d_name);
        for (const char* suffix : sources)
            if (ends_with(file, suffix))
                found.push_back({file.data, file.length - std::strlen(suffix)});
    }
    return found;
}

// Starts writing out all files before it waits for the first.
bool sync_files(const adt::vector<xstring>& dirs, const char* end) {
    adt::vector<xstring> files;
    for (const xstring& dir : dirs) {
        const dir_handle handle(::opendir(dir.data));
        if (!handle) return false;
        while (const dirent* entry = ::readdir(handle.get()))
            if (ends_with(xstring_view(entry->d_name), end))
                files.push_back(path_of(dir, entry->d_name));
    }
    std::atomic<int> fault = 0;
    const auto sync_file = [&](u64 i, bool wait) {
        disk_adt::rec_file file;
        if (!file.open(files[i], disk_adt::rec_file::mode::existing)) {
            // A reader may have created it and moved it away since.
            if (errno != ENOENT && errno != EISDIR) fault = errno;
        } else if (!wait) {
            file.send();
        } else if (!file.sync()) {
            fault = errno;
        }
    };
    util::wait_side_by_side(files.size, [&](u64 i) { sync_file(i, false); });
    util::wait_side_by_side(files.size + dirs.size, [&](u64 i) {
        if (i < files.size)
            sync_file(i, true);
        else if (!sync_dir(dirs[i - files.size]))
            fault = errno;
    });
    if (fault) errno = fault;
    return !fault;
}

bool sync_files(const xstring& dir, const char* end) {
    adt::vector<xstring> one;
    one.push_back(dir);
    return sync_files(one, end);
}

constexpr u32 others_write = S_IWGRP | S_IWOTH;

bool is_unfinished(const xstring& path) {
    struct stat there;
    return ::stat(path.data, &there) == 0 && S_ISDIR(there.st_mode) &&
           (there.st_mode & (unfinished | others_write)) == unfinished;
}

// A finished directory is writable by the group if its files are. Must not allocate: a table is
// already registered when it is marked finished.
void mark_unfinished(const xstring& path, bool on) {
    struct stat there, list;
    if (on == is_unfinished(path) || ::stat(path.data, &there) != 0) return;
    char file[PATH_MAX];
    std::snprintf(file, sizeof file, "%s/meta", path.data);
    const u32 group = ::stat(file, &list) == 0 ? list.st_mode & S_IWGRP : 0;
    const u32 rights = there.st_mode & 07777 & ~(unfinished | others_write);
    (void)::chmod(path.data, rights | (on ? unfinished : group));
}

static bool is_mine(const struct stat& file) {
    const uid_t me = ::geteuid();
    return me == 0 || me == file.st_uid;
}

bool can_be_emptied(const xstring& dir) {
    struct stat there;
    // EPERM: some containers forbid this call.
    if (::faccessat(AT_FDCWD, dir.data, W_OK, AT_EACCESS) != 0 && errno != EPERM) return false;
    if (::stat(dir.data, &there) != 0) return false;
    return !(there.st_mode & S_ISVTX) || is_mine(there) || (errno = EPERM, false);
}

bool can_be_moved(const xstring& path) {
    struct stat there;
    return ::stat(path.data, &there) == 0 &&
           (is_mine(there) || can_be_emptied(util::directory_of(path)));
}

static bool remove_tree(int dir, const char* name) {
    if (::unlinkat(dir, name, 0) == 0 || errno == ENOENT) return true;
    const int inner = ::openat(dir, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (inner < 0) return false;
    const dir_handle handle(::fdopendir(inner));
    if (!handle) {
        ::close(inner);
        return false;
    }
    while (const dirent* entry = ::readdir(handle.get())) {
        const xstring_view file(entry->d_name);
        if (!(file == ".") && !(file == "..")) remove_tree(inner, entry->d_name);
    }
    return ::unlinkat(dir, name, AT_REMOVEDIR) == 0;
}

bool remove_tree(const xstring& path) {
    return remove_tree(AT_FDCWD, path.data);
}

}  // namespace vor::db::disk
