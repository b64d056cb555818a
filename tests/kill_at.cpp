#include "kill_at.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdarg.h>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <cstring>
#include <mutex>
#include <new>
#include <string>

#include "pictures.h"
#include "power_cut.h"

namespace {

constexpr int killed = 9;

// Files are changed by several threads.
std::atomic<u64> changes_left = 0;  // until death; 0: this process survives
std::atomic<u64> writes_left = 0;   // until the disk is full, counting that write; 0: never
std::atomic<bool> disk_is_full = false;
std::atomic<u64> growths_left = 0;  // the same for writes that need room
std::atomic<bool> can_grow = true;
std::atomic<u64> calls_left[8];   // of each kind until one fails, counting that one; 0: never
std::atomic<u64> syncs_left = 0;  // until nothing lasts any more, counting that sync
std::atomic<bool> nothing_lasts = false;
std::atomic<bool> can_write = true;  // when nothing lasts
std::atomic<const char*> cant_move = nullptr;
std::atomic<u64> requests_left = 0;  // until there is no memory, counting that request
std::atomic<bool> memory_is_gone = false;
std::recursive_mutex one_at_a_time;  // for calls that change files

// The test's own work around a change of a file. Its allocations and reads never fail.
struct own_work {
    own_work() { ++depth; }
    ~own_work() { --depth; }
    const std::lock_guard<std::recursive_mutex> hold{one_at_a_time};
    static thread_local u64 depth;
};
thread_local u64 own_work::depth = 0;

bool dies_here() {
    return changes_left && --changes_left == 0;
}

template <class T>
T* shared_memory(u64 count) {
    constexpr int access = PROT_READ | PROT_WRITE;
    return static_cast<T*>(
        mmap(nullptr, count * sizeof(T), access, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
}

// What a surviving child notes for each picture.
struct note {
    u64 change;
    u64 finished;
    u64 synced;
};

struct {
    pictures* album = nullptr;
    some_changes which = {};
    note* notes = nullptr;
} series;

void take_picture() {
    const u64 i = series.album->count();
    copied_files copies;
    series.album->take(copies);
    history::lose(i, series.album->dir, series.album->path_of(i), copies);
    series.notes[i] = {series.which.first + i * series.which.step, finished_steps(),
                       synced_steps()};
}

// Dies, or takes a picture of what it would leave.
void end_here() {
    if (!series.album) _exit(killed);
    take_picture();
    if (series.album->count() == series.which.most) _exit(killed);
    changes_left = series.which.step;
}

void change() {
    if (dies_here()) end_here();
}

bool fails(call which) {
    if (which == call::sync && syncs_left && --syncs_left == 0) nothing_lasts = true;
    if (nothing_lasts &&
        (which == call::sync || which == call::rename || (which == call::write && !can_write)))
        return errno = EIO, true;
    std::atomic<u64>& left = calls_left[u64(which)];
    u64 n = left;
    while (n && !left.compare_exchange_weak(n, n - 1)) {
    }
    if (n == 1) errno = which == call::open ? EMFILE : EIO;
    return n == 1;
}

bool has_room(int fd, u64 end) {
    struct stat file;
    return fstat(fd, &file) == 0 && end <= static_cast<u64>(file.st_blocks) * 512;
}

// For a write that ends at end.
bool has_no_room(int fd, u64 end) {
    if (fails(call::write)) return true;
    if (writes_left && --writes_left == 0) disk_is_full = true;
    const bool needs_room = (growths_left || !can_grow) && !has_room(fd, end);
    if (needs_room && growths_left && --growths_left == 0) can_grow = false;
    const bool full = disk_is_full || (needs_room && !can_grow);
    if (full) errno = ENOSPC;
    return full;
}

bool has_no_memory() {
    if (own_work::depth) return false;
    if (fails(call::request_memory)) return true;
    if (requests_left && --requests_left == 0) memory_is_gone = true;
    return memory_is_gone;
}

}  // namespace

bool kill_at(u64 n, const std::function<void()>& work) {
    finished_steps() = 0;
    fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        changes_left = n;
        work();
        fflush(nullptr);
        _exit(testing::Test::HasFailure());
    }
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    const bool died = WIFEXITED(status) && WEXITSTATUS(status) == killed;
    EXPECT_TRUE(died || status == 0) << "the child failed before change " << n;
    return died;
}

void at_every_kill(const std::string& dir, const std::function<void()>& work,
                   const std::function<void(u64 n)>& check, some_changes which) {
    constexpr u64 room = 1 << 16;  // for notes
    pictures album(dir);
    note* const notes = shared_memory<note>(room);
    kill_at(which.first, [&] {
        series = {&album, which, notes};
        work();
        const own_work hold;
        take_picture();
    });
    for (u64 i = 0; i < album.count() && !testing::Test::HasFailure(); ++i) {
        const note& now = notes[i];
        album.show(i);
        finished_steps() = now.finished;
        synced_steps() = now.synced;
        check(now.change);
    }
    munmap(notes, room * sizeof(note));
}

u64 changes_of(const std::function<void()>& work) {
    static u64& count = shared_number();
    kill_at(~u64{0}, [&] {
        work();
        count = ~u64{0} - changes_left;
    });
    return count;
}

u64& shared_number() {
    return *shared_memory<u64>(1);
}

u64& finished_steps() {
    static u64& steps = shared_number();
    return steps;
}

disk_full_at::disk_full_at(u64 n) {
    writes_left = n;
}
disk_full_at::~disk_full_at() {
    writes_left = 0;
    disk_is_full = false;
}
bool disk_full_at::was_reached() const {
    return disk_is_full;
}

no_room_at::no_room_at(u64 n) {
    growths_left = n;
}
no_room_at::~no_room_at() {
    growths_left = 0;
    can_grow = true;
}
bool no_room_at::was_reached() const {
    return !can_grow;
}

call_fails_at::call_fails_at(call which, u64 n) : which(which) {
    calls_left[u64(which)] = n;
}
call_fails_at::~call_fails_at() {
    calls_left[u64(which)] = 0;
}
bool call_fails_at::was_reached() const {
    return !calls_left[u64(which)];
}

nothing_lasts_at::nothing_lasts_at(u64 n, bool writes) {
    can_write = writes;
    syncs_left = n;
}
nothing_lasts_at::~nothing_lasts_at() {
    syncs_left = 0;
    nothing_lasts = false;
}
bool nothing_lasts_at::was_reached() const {
    return nothing_lasts;
}

immovable::immovable(const char* path) {
    cant_move = path;
}
immovable::~immovable() {
    cant_move = nullptr;
}

no_memory_at::no_memory_at(u64 n) {
    requests_left = n;
}
no_memory_at::~no_memory_at() {
    requests_left = 0;
    memory_is_gone = false;
}
bool no_memory_at::was_reached() const {
    return memory_is_gone;
}

// ---- The calls that --wrap redirects here

extern "C" {

int __real_ftruncate(int fd, off_t len);
int __wrap_ftruncate(int fd, off_t len) {
    const own_work hold;
    if (fails(call::write)) return -1;
    change();
    history::before_cut("/proc/self/fd/" + std::to_string(fd), static_cast<u64>(len));
    return __real_ftruncate(fd, len);
}

int __real_fstat(int fd, struct stat* about);
int __wrap_fstat(int fd, struct stat* about) {
    return !own_work::depth && fails(call::measure) ? -1 : __real_fstat(fd, about);
}

int __real_access(const char* path, int how);
int __wrap_access(const char* path, int how) {
    return !own_work::depth && fails(call::measure) ? -1 : __real_access(path, how);
}

int __real_fallocate(int fd, int mode, off_t from, off_t n);
int __wrap_fallocate(int fd, int mode, off_t from, off_t n) {
    return has_no_room(fd, static_cast<u64>(from + n)) ? -1 : __real_fallocate(fd, mode, from, n);
}

int __real_rename(const char* from, const char* to);
int __wrap_rename(const char* from, const char* to) {
    const own_work hold;
    if (fails(call::rename)) return -1;
    if (cant_move && !strcmp(from, cant_move)) return errno = EXDEV, -1;
    change();
    history::before_loss(to);
    const int failed = __real_rename(from, to);
    if (!failed) history::changed(history::kind::rename, from, to);
    return failed;
}

int __real_unlink(const char* path);
int __wrap_unlink(const char* path) {
    const own_work hold;
    if (fails(call::remove)) return -1;
    change();
    history::before_loss(path);
    const int failed = __real_unlink(path);
    if (!failed) history::changed(history::kind::remove, path);
    return failed;
}

int __real_mkdir(const char* path, mode_t mode);
int __wrap_mkdir(const char* path, mode_t mode) {
    const own_work hold;
    if (fails(call::open)) return -1;
    change();
    const int failed = __real_mkdir(path, mode);
    if (!failed) history::changed(history::kind::make_dir, path);
    return failed;
}

int __real_rmdir(const char* path);
int __wrap_rmdir(const char* path) {
    const own_work hold;
    if (fails(call::remove)) return -1;
    change();
    history::before_loss(path);
    const int failed = __real_rmdir(path);
    if (!failed) history::changed(history::kind::remove_dir, path);
    return failed;
}

int __real_remove(const char* path);
int __wrap_remove(const char* path) {
    if (__wrap_unlink(path) == 0) return 0;
    return errno == EISDIR ? __wrap_rmdir(path) : -1;
}

int __real_unlinkat(int dir, const char* name, int flags);
int __wrap_unlinkat(int dir, const char* name, int flags) {
    const own_work hold;
    char path[PATH_MAX] = "";
    if (dir != AT_FDCWD) {
        const std::string link = "/proc/self/fd/" + std::to_string(dir);
        const ssize_t n = readlink(link.c_str(), path, sizeof path - 256);
        strcpy(path + (n > 0 ? n : 0), "/");
    }
    strcat(path, name);
    return flags & AT_REMOVEDIR ? __wrap_rmdir(path) : __wrap_unlink(path);
}

// Nothing needs to reach this machine's device.
int __wrap_fdatasync(int fd) {
    const own_work hold;
    if (fails(call::sync)) {
        history::sync_failed(fd);
        return errno = EIO, -1;
    }
    history::synced(fd);
    return 0;
}
int __wrap_fsync(int fd) {
    return __wrap_fdatasync(fd);
}

// operator new
void* __real__Znwm(size_t n);
void* __wrap__Znwm(size_t n) {
    if (has_no_memory()) throw std::bad_alloc();
    return __real__Znwm(n);
}
void* __real__Znam(size_t n);
void* __wrap__Znam(size_t n) {
    if (has_no_memory()) throw std::bad_alloc();
    return __real__Znam(n);
}

void* __real_calloc(size_t n, size_t size);
void* __wrap_calloc(size_t n, size_t size) {
    return has_no_memory() ? nullptr : __real_calloc(n, size);
}

void* __real_mmap(void* at, size_t n, int access, int flags, int fd, off_t from);
void* __wrap_mmap(void* at, size_t n, int access, int flags, int fd, off_t from) {
    return has_no_memory() ? MAP_FAILED : __real_mmap(at, n, access, flags, fd, from);
}

int __wrap_renameat2(int, const char* from, int, const char* to, unsigned flags) {
    if (flags && __real_access(to, F_OK) == 0) return errno = EEXIST, -1;
    return __wrap_rename(from, to);
}

int __real_open(const char* path, int flags, ...);
int __wrap_open(const char* path, int flags, ...) {
    // Power cuts are simulated with file names: no unnamed files.
    if ((flags & O_TMPFILE) == O_TMPFILE) return errno = EOPNOTSUPP, -1;
    va_list more;
    va_start(more, flags);
    const mode_t mode = flags & O_CREAT ? va_arg(more, mode_t) : 0;
    va_end(more);
    if (fails(call::open)) return -1;
    const own_work hold;
    const bool makes = flags & O_CREAT && access(path, F_OK) != 0;
    if (flags & O_TRUNC || makes) change();
    if (flags & O_TRUNC && !makes) history::before_cut(path, 0);
    const int fd = __real_open(path, flags, mode);
    if (fd >= 0 && makes) history::changed(history::kind::make, path);
    return fd;
}

DIR* __real_opendir(const char* path);
DIR* __wrap_opendir(const char* path) {
    return fails(call::open) ? nullptr : __real_opendir(path);
}

ssize_t __real_pread(int fd, void* to, size_t n, off_t at);
ssize_t __wrap_pread(int fd, void* to, size_t n, off_t at) {
    return !own_work::depth && fails(call::read) ? -1 : __real_pread(fd, to, n, at);
}
ssize_t __real_preadv(int fd, const iovec* parts, int count, off_t at);
ssize_t __wrap_preadv(int fd, const iovec* parts, int count, off_t at) {
    return !own_work::depth && fails(call::read) ? -1 : __real_preadv(fd, parts, count, at);
}

ssize_t __real_write(int fd, const void* from, size_t n);
ssize_t __wrap_write(int fd, const void* from, size_t n) {
    const off_t at = lseek(fd, 0, SEEK_CUR);
    if (has_no_room(fd, static_cast<u64>(at) + n)) return -1;
    const own_work hold;
    change();
    history::before_write(fd, static_cast<u64>(at), n);
    if (n > 1 && dies_here()) {
        const off_t end = lseek(fd, 0, SEEK_END);
        lseek(fd, at, SEEK_SET);
        (void)!__real_write(fd, from, n / 2);
        end_here();
        (void)!__real_ftruncate(fd, end);  // otherwise an append would follow this half
        lseek(fd, at, SEEK_SET);
    }
    return __real_write(fd, from, n);
}

ssize_t __real_pwrite(int fd, const void* from, size_t n, off_t at);
ssize_t __wrap_pwrite(int fd, const void* from, size_t n, off_t at) {
    if (has_no_room(fd, static_cast<u64>(at) + n)) return -1;
    const own_work hold;
    change();
    history::before_write(fd, static_cast<u64>(at), n);
    if (n > 1 && dies_here()) {
        (void)!__real_pwrite(fd, from, n / 2, at);
        end_here();
    }
    return __real_pwrite(fd, from, n, at);
}

ssize_t __real_pwritev(int fd, const iovec* parts, int count, off_t at);
ssize_t __wrap_pwritev(int fd, const iovec* parts, int count, off_t at) {
    u64 n = 0;
    for (int i = 0; i < count; ++i) n += parts[i].iov_len;
    if (has_no_room(fd, static_cast<u64>(at) + n)) return -1;
    const own_work hold;
    change();
    history::before_write(fd, static_cast<u64>(at), n);
    if (dies_here()) {
        (void)!__real_pwrite(fd, parts->iov_base, parts->iov_len / 2, at);
        end_here();
    }
    return __real_pwritev(fd, parts, count, at);
}

}  // extern "C"
