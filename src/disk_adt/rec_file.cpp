#include "disk_adt/rec_file.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "util/new_file.h"

namespace vor::disk_adt {

namespace {

// The server uses low descriptors for its clients' sockets and relies on getting them, so files
// move to high ones, even where there are few.
int move_up(int fd) {
    for (const int first : {1024, 256, 64}) {
        const int high = fcntl(fd, F_DUPFD_CLOEXEC, first);
        if (high < 0) continue;
        ::close(fd);
        return high;
    }
    return fd;
}

}  // namespace

bool rec_file::open(const adt::string::xstring& path, mode m) {
    static constexpr int flags[] = {O_RDONLY, O_RDWR, O_RDWR | O_CREAT, O_RDWR | O_CREAT | O_TRUNC};
    close();
    if (!path.length) {
        errno = ENOENT;
        return false;
    }
    fd = ::open(path.data, O_CLOEXEC | flags[static_cast<int>(m)], 0666);
    if (fd < 0) return false;
    fd = move_up(fd);
    return true;
}

bool rec_file::open_unnamed(const adt::string::xstring& directory) {
    close();
    fd = util::open_unnamed(directory);
    if (fd < 0) return false;
    fd = move_up(fd);
    return true;
}

void rec_file::close() {
    if (fd >= 0) ::close(fd);
    fd = -1;
}

i64 rec_file::read(u64 at, void* to, u64 n) const {
    u64 done = 0;
    while (done < n) {
        const ssize_t got =
            ::pread(fd, static_cast<char*>(to) + done, n - done, static_cast<off_t>(at + done));
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return -1;
        if (got == 0) break;
        done += static_cast<u64>(got);
    }
    return static_cast<i64>(done);
}

i64 rec_file::read(u64 at, const iovec* parts, u64 count) const {
    return ::preadv(fd, parts, static_cast<int>(count), static_cast<off_t>(at));
}

bool rec_file::write(u64 at, const void* from, u64 n) {
    while (n) {
        const ssize_t put = ::pwrite(fd, from, n, static_cast<off_t>(at));
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) return false;
        from = static_cast<const char*>(from) + put;
        at += static_cast<u64>(put);
        n -= static_cast<u64>(put);
    }
    return true;
}

bool rec_file::write(u64 at, iovec* parts, u64 count) {
    constexpr u64 most = 1024;  // parts that the kernel takes in one call
    while (count) {
        const ssize_t put =
            ::pwritev(fd, parts, static_cast<int>(std::min(count, most)), static_cast<off_t>(at));
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) return false;
        at += static_cast<u64>(put);
        u64 left = static_cast<u64>(put);
        while (count && left >= parts->iov_len) {
            left -= parts->iov_len;
            ++parts;
            --count;
        }
        if (!count) break;
        parts->iov_base = static_cast<char*>(parts->iov_base) + left;
        parts->iov_len -= left;
    }
    return true;
}

bool rec_file::resize(u64 length) {
    return length != unknown && ::ftruncate(fd, static_cast<off_t>(length)) == 0;
}

u64 rec_file::length() const {
    struct stat about;
    return ::fstat(fd, &about) == 0 ? static_cast<u64>(about.st_size) : unknown;
}

u64 rec_file::written_from(u64 at) const {
    const off_t found = ::lseek(fd, static_cast<off_t>(at), SEEK_DATA);
    if (found >= 0) return static_cast<u64>(found);
    return errno == ENXIO ? ~u64{0} : at;
}

bool rec_file::reserve(u64 from, u64 n) {
    rlimit longest;
    if (::getrlimit(RLIMIT_FSIZE, &longest) == 0 && from + n > longest.rlim_cur)
        return errno = EFBIG, false;
    int failed;
    do {
        failed =
            ::fallocate(fd, FALLOC_FL_KEEP_SIZE, static_cast<off_t>(from), static_cast<off_t>(n));
    } while (failed && errno == EINTR);
    return !failed || errno == EOPNOTSUPP || errno == ENOSYS;
}

bool rec_file::sync() const {
    return ::fdatasync(fd) == 0;
}

void rec_file::send(u64 from) const {
    (void)::sync_file_range(fd, static_cast<off_t>(from), 0, SYNC_FILE_RANGE_WRITE);
}

bool rec_file::lock(const adt::string::xstring& path) {
    struct stat ours, there;
    return ::flock(fd, LOCK_EX | LOCK_NB) == 0 && ::fstat(fd, &ours) == 0 &&
           ::stat(path.data, &there) == 0 && ours.st_ino == there.st_ino &&
           ours.st_dev == there.st_dev;
}

// Private: some file systems, such as those in user space, have no shared mappings.
file_map::file_map(const rec_file& file) : size(file.length()) {
    if (!size || size == rec_file::unknown) return;
    void* at = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.fd, 0);
    if (at != MAP_FAILED) data = static_cast<const u8*>(at);
}

file_map::~file_map() {
    if (data) ::munmap(const_cast<u8*>(data), size);
}

bool file_exists(const adt::string::xstring& path) {
    return path.length && ::access(path.data, F_OK) == 0;
}

bool file_is_missing(const adt::string::xstring& path) {
    return !file_exists(path) && (errno == ENOENT || errno == ENAMETOOLONG);
}

}  // namespace vor::disk_adt
