#include "disk_adt/frame_pool.h"

#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <new>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>  // reports the use of a frame that was given back
#else
#define ASAN_POISON_MEMORY_REGION(at, n) ((void)(at), (void)(n))
#define ASAN_UNPOISON_MEMORY_REGION(at, n) ((void)(at), (void)(n))
#endif

namespace vor::disk_adt {

namespace {

// Frames are cut from slabs, which the process keeps. Small databases get small slabs.
constexpr u64 largest_slab = 2ul << 20;

struct idle_frame {
    idle_frame* next;
};

std::mutex lock;
idle_frame* idle = nullptr;
u8* slab = nullptr;  // the rest of the newest one
u64 slab_left = 0;
u64 slab_len = 8 * frame_pool::frame_len;

// Largest slabs begin where a huge page can: walks over many records then need few address
// look-ups. The others get their pages at once, which is cheaper than one after the other.
u8* map_slab(u64 len) {
    const u64 spare = len == largest_slab ? len : 0;
    const int flags = MAP_PRIVATE | MAP_ANONYMOUS | (spare ? 0 : MAP_POPULATE);
    void* at = mmap(nullptr, len + spare, PROT_READ | PROT_WRITE, flags, -1, 0);
    if (at == MAP_FAILED) throw std::bad_alloc();
    u8* first = static_cast<u8*>(at);
    if (!spare) return first;
    const u64 before = -reinterpret_cast<u64>(first) % len;
    if (before) munmap(first, before);
    if (before < spare) munmap(first + before + len, spare - before);
    madvise(first + before, len, MADV_HUGEPAGE);
    return first + before;
}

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

u64 machine_limit() {
    const u64 memory =
        static_cast<u64>(sysconf(_SC_PHYS_PAGES)) * static_cast<u64>(sysconf(_SC_PAGESIZE));
    return std::min(memory, group_limit()) / 4 / frame_pool::frame_len;
}

}  // namespace

std::atomic<u64> frame_pool::in_use{0};
std::atomic<u64> frame_pool::limit{0};

u8* frame_pool::take() {
    const std::lock_guard hold(lock);
    if (!limit.load(std::memory_order_relaxed)) limit = machine_limit();
    u8* frame;
    if (idle) {
        frame = reinterpret_cast<u8*>(idle);
        idle = idle->next;
    } else {
        if (!slab_left) {
            slab = map_slab(slab_len);
            slab_left = slab_len;
            slab_len = std::min(slab_len * 2, largest_slab);
        }
        frame = slab;
        slab += frame_len;
        slab_left -= frame_len;
    }
    ++in_use;
    ASAN_UNPOISON_MEMORY_REGION(frame, frame_len);
    return frame;
}

void frame_pool::give(u8* frame) {
    const std::lock_guard hold(lock);
    idle = new (frame) idle_frame{idle};
    --in_use;
    ASAN_POISON_MEMORY_REGION(frame + sizeof(idle_frame), frame_len - sizeof(idle_frame));
}

void frame_pool::set_limit(u64 frames) {
    limit = frames ? frames : machine_limit();
}

}  // namespace vor::disk_adt
