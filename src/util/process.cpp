#include "util/process.h"

#include <fcntl.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

namespace vor::util {

namespace {

// The limit in a control group's file. "max" or a missing file gives the largest number.
u64 number_in(const char* path) {
    FILE* file = fopen(path, "re");
    if (!file) return ~u64{0};
    u64 n = ~u64{0};
    if (fscanf(file, "%lu", &n) != 1) n = ~u64{0};
    fclose(file);
    return n;
}

// The limits of the process's own control group and of all above it apply. The file has a line for
// each hierarchy, number:controllers:group; the newer kind names no controllers.
u64 group_limit() {
    u64 least = ~u64{0};
    FILE* groups = fopen("/proc/self/cgroup", "re");
    if (!groups) return least;
    char line[512], path[600];
    while (fgets(line, sizeof line, groups)) {
        line[strcspn(line, "\n")] = 0;
        const char* kind = strchr(line, ':');
        char* group = kind ? strchr(line, '/') : nullptr;
        const bool old = kind && strncmp(kind, ":memory:", 8) == 0;
        if (!group || !(old || strncmp(kind, "::", 2) == 0)) continue;
        for (char* end = group + strlen(group); end; end = strrchr(group, '/')) {
            *end = 0;
            snprintf(path, sizeof path, "/sys/fs/cgroup%s%s/%s", old ? "/memory" : "", group,
                     old ? "memory.limit_in_bytes" : "memory.max");
            least = std::min(least, number_in(path));
        }
    }
    fclose(groups);
    return least;
}

u64 find_usable_memory() {
    const u64 machine = u64(sysconf(_SC_PHYS_PAGES)) * u64(sysconf(_SC_PAGESIZE));
    u64 least = std::min(machine, group_limit()) / 4 * 3;
    rlimit limit;
    for (const auto kind : {RLIMIT_DATA, RLIMIT_AS})
        if (getrlimit(kind, &limit) == 0) least = std::min<u64>(least, limit.rlim_cur);
    return least;
}

}  // namespace

void set_language() {
    std::setlocale(LC_ALL, "zh_CN.UTF-8");
    std::setlocale(LC_MESSAGES, "C");
}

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
    if (mallinfo2().fordblks > memory_to_keep()) malloc_trim(memory_to_keep());
}

// Memory that is kept gets fragmented. Where there is little, large blocks are taken from the
// system and given back to it each time, whatever that costs.
static void keep_freed_memory(u64 threads) {
    constexpr u64 huge_page = 2ul << 20, for_an_arena = 1ul << 30, plenty = 4ul << 30;
    const u64 arenas = std::min(threads, usable_memory() / for_an_arena + 1);
    const u64 kept = memory_to_keep();
    const bool is_small = usable_memory() < plenty;
    mallopt(M_ARENA_MAX, static_cast<int>(arenas));
    mallopt(M_MMAP_THRESHOLD, static_cast<int>(is_small ? 1 << 20 : kept / 2));
    mallopt(M_TRIM_THRESHOLD, static_cast<int>(kept / arenas));
    if (is_small) return;

    // Heap space in huge pages. It costs nothing until it is used.
    void* const space = std::malloc(kept / 2 - huge_page);
    if (!space) return;
    const u64 from = (reinterpret_cast<u64>(space) + huge_page - 1) / huge_page * huge_page;
    madvise(reinterpret_cast<void*>(from), kept / 2 - 2 * huge_page, MADV_HUGEPAGE);
    const u64 before = from - reinterpret_cast<u64>(space);
    std::free(space);
    // Keep the part before them unused: small pages cost more than that memory is worth.
    [[maybe_unused]] static void* volatile unused;
    unused = std::malloc(before);
}

// Stack size of new threads. All of it counts as used memory, though hardly any is: even the
// deepest statements that can be parsed take only half.
constexpr u64 stack = 2ul << 20;

static void take_small_stacks() {
    pthread_attr_t usual;
    if (pthread_attr_init(&usual) != 0) return;
    if (pthread_attr_setstacksize(&usual, stack) == 0) pthread_setattr_default_np(&usual);
    pthread_attr_destroy(&usual);
}

void manage_memory(u32 workers) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return;  // sanitizers have their own heap, and far more data than the program
#endif
    const u64 cores = std::thread::hardware_concurrency();
    keep_freed_memory(std::clamp<u64>(workers, 1, std::max<u64>(cores, 1)));
    take_small_stacks();
    rlimit data;
    if (getrlimit(RLIMIT_DATA, &data) != 0) return;
    data.rlim_cur = std::min<u64>(usable_memory() + workers * stack, data.rlim_max);
    setrlimit(RLIMIT_DATA, &data);
}

bool is_output_whole() {
    struct stat output;
    if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return true;
    if (fstat(STDOUT_FILENO, &output) == 0 &&
        (S_ISFIFO(output.st_mode) || S_ISSOCK(output.st_mode)))
        return true;
    std::fputs("a part of the output couldn't be written.\n", stderr);
    return false;
}

void print_signal(int signal) {
    char text[64];
    const int length = std::snprintf(text, sizeof text, "catch signal: %d, abnormal.\n", signal);
    if (write(STDOUT_FILENO, text, length) < 0) return;  // there is nowhere to report it
}

}  // namespace vor::util
