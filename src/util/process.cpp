#include "util/process.h"

#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace vor::util {

namespace {

// The number in a file of the control group system, "max" being the largest there is.
u64 number_in(const char* path) {
    FILE* file = fopen(path, "re");
    if (!file) return ~u64{0};
    u64 n = ~u64{0};
    if (fscanf(file, "%lu", &n) != 1) n = ~u64{0};
    fclose(file);
    return n;
}

// Control groups limit what is below them: the process's own, and all above it.
u64 group_limit() {
    u64 least = number_in("/sys/fs/cgroup/memory/memory.limit_in_bytes");
    char line[512], path[600];
    FILE* groups = fopen("/proc/self/cgroup", "re");
    if (!groups) return least;
    while (fgets(line, sizeof line, groups)) {
        if (strncmp(line, "0::/", 4) != 0) continue;
        char* group = line + 3;
        group[strcspn(group, "\n")] = 0;
        for (char* slash; (slash = strrchr(group, '/')); *slash = 0) {
            snprintf(path, sizeof path, "/sys/fs/cgroup%s/memory.max", group);
            least = std::min(least, number_in(path));
        }
    }
    fclose(groups);
    return std::min(least, number_in("/sys/fs/cgroup/memory.max"));
}

u64 find_usable_memory() {
    const u64 machine = u64(sysconf(_SC_PHYS_PAGES)) * u64(sysconf(_SC_PAGESIZE));
    const u64 share = std::min(machine, group_limit()) / 4 * 3;
    rlimit data;
    return getrlimit(RLIMIT_DATA, &data) == 0 ? std::min<u64>(share, data.rlim_cur) : share;
}

}  // namespace

u64 usable_memory() {
    static const u64 bytes = find_usable_memory();
    return bytes;
}

void open_standard_streams() {
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);  // always the lowest free number
    } while (fd >= 0 && fd <= STDERR_FILENO);
    if (fd >= 0) close(fd);
}

static u64 memory_to_keep() {
    return std::min<u64>(1ul << 29, usable_memory() / 8);
}

void trim_memory() {
    malloc_trim(memory_to_keep());
}

void keep_freed_memory(int arenas) {
    constexpr u64 huge_page = 2ul << 20;
    const u64 kept = memory_to_keep();
    mallopt(M_ARENA_MAX, arenas);
    mallopt(M_MMAP_THRESHOLD, static_cast<int>(kept / 8));
    mallopt(M_TRIM_THRESHOLD, static_cast<int>(kept));

    // Space for the heap, which costs nothing before it is used, in huge pages.
    void* const space = kept > 4 * huge_page ? std::malloc(kept / 2 - huge_page) : nullptr;
    if (!space) return;
    const u64 from = (reinterpret_cast<u64>(space) + huge_page - 1) / huge_page * huge_page;
    madvise(reinterpret_cast<void*>(from), kept / 2 - 2 * huge_page, MADV_HUGEPAGE);
    std::free(space);
}

void limit_memory() {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // their own data is far larger
    rlimit data;
    if (getrlimit(RLIMIT_DATA, &data) != 0) return;
    data.rlim_cur = usable_memory();
    setrlimit(RLIMIT_DATA, &data);
#endif
}

void print_signal(int signal) {
    char text[64];
    const int length = std::snprintf(text, sizeof text, "catch signal: %d, abnormal.\n", signal);
    if (write(STDOUT_FILENO, text, length) < 0) return;  // nobody is left to be told
}

}  // namespace vor::util
