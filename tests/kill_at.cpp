#include "kill_at.h"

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
#include <new>

namespace {

constexpr int killed = 9;

// Files are changed by several threads.
std::atomic<u64> changes_left = 0;  // until death; 0: this process may live
std::atomic<u64> writes_left = 0;   // until the disk is full, that write included; 0: it never is
std::atomic<bool> disk_is_full = false;
std::atomic<u64> requests_left = 0;  // until there is no memory, that request included
std::atomic<bool> memory_is_gone = false;
bool can_exchange = true;

bool dies_here() {
    return changes_left && --changes_left == 0;
}

void change() {
    if (dies_here()) _exit(killed);
}

bool has_no_room() {
    if (writes_left && --writes_left == 0) disk_is_full = true;
    if (disk_is_full) errno = ENOSPC;
    return disk_is_full;
}

bool has_no_memory() {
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

u64& finished_steps() {
    static void* const shared =
        mmap(nullptr, sizeof(u64), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return *static_cast<u64*>(shared);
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

no_exchange::no_exchange() {
    can_exchange = false;
}
no_exchange::~no_exchange() {
    can_exchange = true;
}

// ---- The calls, as --wrap leads them here

extern "C" {

#define VOR_WRAP(result, name, parameters, arguments) \
    result __real_##name parameters;                  \
    result __wrap_##name parameters {                 \
        change();                                     \
        return __real_##name arguments;               \
    }

VOR_WRAP(int, ftruncate, (int fd, off_t len), (fd, len))
VOR_WRAP(int, rename, (const char* from, const char* to), (from, to))
VOR_WRAP(int, remove, (const char* path), (path))
VOR_WRAP(int, unlink, (const char* path), (path))
VOR_WRAP(int, unlinkat, (int dir, const char* path, int flags), (dir, path, flags))
VOR_WRAP(int, mkdir, (const char* path, mode_t mode), (path, mode))
VOR_WRAP(int, rmdir, (const char* path), (path))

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

int __real_renameat2(int a, const char* from, int b, const char* to, unsigned flags);
int __wrap_renameat2(int a, const char* from, int b, const char* to, unsigned flags) {
    if (!can_exchange) return errno = EINVAL, -1;
    change();
    return __real_renameat2(a, from, b, to, flags);
}

int __real_open(const char* path, int flags, ...);
int __wrap_open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const mode_t mode = flags & O_CREAT ? va_arg(more, mode_t) : 0;
    va_end(more);
    if (flags & O_TRUNC || (flags & O_CREAT && access(path, F_OK) != 0)) change();
    return __real_open(path, flags, mode);
}

ssize_t __real_write(int fd, const void* from, size_t n);
ssize_t __wrap_write(int fd, const void* from, size_t n) {
    if (has_no_room()) return -1;
    change();
    if (n > 1 && dies_here()) {
        (void)!__real_write(fd, from, n / 2);
        _exit(killed);
    }
    return __real_write(fd, from, n);
}

ssize_t __real_pwrite(int fd, const void* from, size_t n, off_t at);
ssize_t __wrap_pwrite(int fd, const void* from, size_t n, off_t at) {
    if (has_no_room()) return -1;
    change();
    if (n > 1 && dies_here()) {
        (void)!__real_pwrite(fd, from, n / 2, at);
        _exit(killed);
    }
    return __real_pwrite(fd, from, n, at);
}

ssize_t __real_pwritev(int fd, const iovec* parts, int count, off_t at);
ssize_t __wrap_pwritev(int fd, const iovec* parts, int count, off_t at) {
    if (has_no_room()) return -1;
    change();
    if (dies_here()) {
        (void)!__real_pwrite(fd, parts->iov_base, parts->iov_len / 2, at);
        _exit(killed);
    }
    return __real_pwritev(fd, parts, count, at);
}

}  // extern "C"
