#include "util/new_file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <utility>

namespace vor::util {

using adt::string::xstring;
using adt::string::xstring_view;

namespace {

constexpr mode_t access_rights = 0666;  // the process's umask takes some away

// Calls use with one name after another while it fails with EEXIST.
template <class Use>
bool with_free_name(const xstring& directory, xstring& name, Use use) {
    static std::atomic<u32> count;
    do {
        char last[64];
        std::snprintf(last, sizeof last, "/.new-%d-%u", int(::getpid()), count++);
        name = directory + last;
        if (use(name.data)) return true;
    } while (errno == EEXIST);
    name = {};
    return false;
}

// Whether the name may come from with_free_name. A column may have such a name, too, but its files
// have a suffix.
bool is_temporary(const char* name) {
    int end = 0;
    (void)std::sscanf(name, ".new-%*d-%*u%n", &end);
    return end && !name[end];
}

// Some file systems support links but not RENAME_NOREPLACE. Those of shared folders may support
// neither: there an empty file reserves the name until its content follows.
bool rename_to_free(const xstring& from, const xstring& to) {
    if (::renameat2(AT_FDCWD, from.data, AT_FDCWD, to.data, RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL) return false;
    if (::link(from.data, to.data) == 0) return ::unlink(from.data), true;
    const int fd = ::open(to.data, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, access_rights);
    if (fd < 0) return false;
    ::close(fd);
    if (std::rename(from.data, to.data) == 0) return true;
    const int reason = errno;
    ::unlink(to.data);
    errno = reason;
    return false;
}

// Follows links, even to a file that doesn't exist yet.
xstring without_links(xstring path) {
    char target[PATH_MAX];
    for (u32 most = 40; most; --most) {  // links can form a cycle
        const ssize_t length = ::readlink(path.data, target, sizeof target);
        if (length <= 0) break;
        const xstring_view next(target, u64(length));
        path = *target == '/' ? xstring(next) : directory_of(path) + "/" + next;
    }
    return path;
}

// /dev/stdout may lead to a regular file that also takes the process's other output. Opened again,
// it would have an offset of its own, and each would overwrite what the other has written.
bool is_output(const struct stat& file) {
    struct stat output;
    return ::fstat(STDOUT_FILENO, &output) == 0 && output.st_dev == file.st_dev &&
           output.st_ino == file.st_ino;
}

// Only root can change a file's owner, but any user can give it to one of their own groups.
void take_over(const struct stat& old, int fd) {
    (void)!::fchown(fd, uid_t(-1), old.st_gid);
    (void)!::fchown(fd, old.st_uid, gid_t(-1));
    (void)::fchmod(fd, old.st_mode & 07777);
}

// Returns the descriptor or -1; name is empty when the file has none.
int open_beside(const xstring& directory, xstring& name) {
    int fd = -1;
    // Without /proc, an unnamed file could never be given a name.
    if (::access("/proc/self/fd", X_OK) == 0)
        fd = ::open(directory.data, O_TMPFILE | O_RDWR | O_CLOEXEC, access_rights);
    if (fd >= 0) return fd;
    (void)with_free_name(directory, name, [&](const char* path) {
        fd = ::open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, access_rights);
        return fd >= 0;
    });
    return fd;
}

}  // namespace

xstring directory_of(const xstring& path) {
    const void* slash = ::memrchr(path.data, '/', path.length);
    if (!slash) return ".";
    return {path.data, u64(static_cast<const char*>(slash) - path.data) + 1};
}

bool sync_dir(const xstring& directory) {
    const int fd = ::open(directory.data, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (fd < 0) return errno == EACCES;  // no read permission: it can't be synced
    const bool done = ::fsync(fd) == 0 || errno == EINVAL;
    ::close(fd);
    return done;
}

int open_unnamed(const xstring& directory) {
    xstring name;
    const int fd = open_beside(directory, name);
    if (name.length) ::unlink(name.data);
    return fd;
}

void remove_temporaries(const xstring& directory) {
    DIR* const handle = ::opendir(directory.data);
    if (!handle) return;
    while (const dirent* entry = ::readdir(handle))
        if (is_temporary(entry->d_name)) ::unlinkat(::dirfd(handle), entry->d_name, 0);
    ::closedir(handle);
}

new_file::~new_file() {
    if (map) ::munmap(map, mapped);
    if (fd >= 0) ::close(fd);
    if (temporary.length) ::unlink(temporary.data);
}

bool new_file::fail() {
    if (!reason) reason = errno;
    errno = reason;
    return false;
}

bool new_file::is_whole() const {
    if (reason) errno = reason;
    return !reason;
}

bool new_file::open(const xstring& path, old existing) {
    if (path.length == 0) return errno = ENOENT, fail();
    struct stat now;
    const bool there = ::stat(path.data, &now) == 0;
    if (existing == old::stays && (there || ::lstat(path.data, &now) == 0))
        return errno = EEXIST, fail();
    if (there && is_output(now)) {
        std::fflush(stdout);
        fd = ::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
        return fd >= 0 || fail();
    }
    if (existing == old::goes_on || (there && !S_ISREG(now.st_mode))) {
        fd = ::open(path.data, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, access_rights);
        if (fd < 0) return fail();
        end = there && S_ISREG(now.st_mode) ? u64(now.st_size) : 0;
        return true;
    }
    // Replacing a file needs write access to its directory only: check the file's own, too.
    if (there && ::access(path.data, W_OK) != 0) return fail();
    place = without_links(path);
    replaces = existing == old::goes;
    directory = directory_of(place);
    fd = open_beside(directory, temporary);
    if (fd < 0) return fail();
    if (there) take_over(now, fd);
    return true;
}

bool new_file::open_unnamed(const xstring& where) {
    fd = util::open_unnamed(where);
    return fd >= 0 || fail();
}

bool new_file::write(const void* from, u64 n) {
    const char* bytes = static_cast<const char*>(from);
    while (n > 0) {
        const ssize_t done = ::write(fd, bytes, n);
        if (done < 0 && errno == EINTR) continue;
        if (done < 0) return fail();
        bytes += done;
        end += u64(done);
        n -= u64(done);
    }
    return is_whole();
}

bool new_file::overwrite(u64 at, const void* from, u64 n) {
    const char* bytes = static_cast<const char*>(from);
    while (n > 0) {
        const ssize_t done = ::pwrite(fd, bytes, n, static_cast<off_t>(at));
        if (done < 0 && errno == EINTR) continue;
        if (done < 0) return fail();
        bytes += done;
        at += u64(done);
        n -= u64(done);
    }
    return is_whole();
}

xstring_view new_file::content() {
    if (map) ::munmap(std::exchange(map, nullptr), mapped);
    mapped = end;
    // Private: some file systems, such as those in user space, don't support shared mappings.
    void* const at = end ? ::mmap(nullptr, end, PROT_READ, MAP_PRIVATE, fd, 0) : MAP_FAILED;
    if (at == MAP_FAILED) return {};
    map = at;
    return {static_cast<const char*>(at), end};
}

bool new_file::finish(bool synced) {
    if (!is_whole()) return false;
    if (synced && ::fsync(fd) != 0 && errno != EINVAL) return fail();  // EINVAL: a device or a pipe
    if (place.length && !take_name()) return fail();
    if (::close(std::exchange(fd, -1)) != 0) return fail();
    return !synced || place.length == 0 || sync_dir(directory) || fail();
}

bool new_file::take_name() {
    const auto link_as = [&](const char* name) {
        char self[64];
        std::snprintf(self, sizeof self, "/proc/self/fd/%d", fd);
        return ::linkat(AT_FDCWD, self, AT_FDCWD, name, AT_SYMLINK_FOLLOW) == 0;
    };
    if (!replaces && temporary.length == 0) return link_as(place.data);
    if (temporary.length == 0 && !with_free_name(directory, temporary, link_as)) return false;
    const bool done =
        replaces ? std::rename(temporary.data, place.data) == 0 : rename_to_free(temporary, place);
    if (done) temporary = {};
    return done;
}

}  // namespace vor::util
