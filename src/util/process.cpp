#include "util/process.h"

#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "adt/types.h"

namespace vor::util {

void open_standard_streams() {
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);  // always the lowest free number
    } while (fd >= 0 && fd <= STDERR_FILENO);
    if (fd >= 0) close(fd);
}

void keep_freed_memory(int arenas) {
    constexpr u64 kept = 1ul << 29;
    constexpr u64 huge_page = 2ul << 20;
    mallopt(M_ARENA_MAX, arenas);
    mallopt(M_MMAP_THRESHOLD, 1 << 30);
    mallopt(M_TRIM_THRESHOLD, kept);

    // Space for the heap, which costs nothing before it is used, in huge pages.
    void* const space = std::malloc(kept - huge_page);
    if (!space) return;
    const u64 from = (reinterpret_cast<u64>(space) + huge_page - 1) / huge_page * huge_page;
    madvise(reinterpret_cast<void*>(from), kept - 2 * huge_page, MADV_HUGEPAGE);
    std::free(space);
}

void limit_memory() {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // their own data is far larger
    const u64 machine = u64(sysconf(_SC_PHYS_PAGES)) * u64(sysconf(_SC_PAGESIZE));
    rlimit data;
    if (getrlimit(RLIMIT_DATA, &data) != 0 || data.rlim_cur <= machine / 4 * 3) return;
    data.rlim_cur = machine / 4 * 3;
    setrlimit(RLIMIT_DATA, &data);
#endif
}

void print_signal(int signal) {
    char text[64];
    const int length = std::snprintf(text, sizeof text, "catch signal: %d, abnormal.\n", signal);
    if (write(STDOUT_FILENO, text, length) < 0) return;  // nobody is left to be told
}

}  // namespace vor::util
