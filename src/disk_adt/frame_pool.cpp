#include "disk_adt/frame_pool.h"

#include <sys/mman.h>

#include <algorithm>
#include <mutex>
#include <new>

#include "util/process.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>  // reports the use of a frame that was given back
#else
#define ASAN_POISON_MEMORY_REGION(at, n) ((void)(at), (void)(n))
#define ASAN_UNPOISON_MEMORY_REGION(at, n) ((void)(at), (void)(n))
#endif

namespace vor::disk_adt {

namespace {

// Frames are cut from slabs, small ones for small databases. All slabs lie in one area, which is
// reserved at once: no result can take their place.
constexpr u64 largest_slab = 2ul << 20;
constexpr u64 smallest_slab = 8 * frame_pool::frame_len;

struct idle_frame {
    idle_frame* next;
};

std::mutex lock;
idle_frame* idle = nullptr;
u8* slab = nullptr;  // the rest of the newest one
u64 slab_left = 0;
u64 slab_len = smallest_slab;
u64 area_left = 0;

u64 area_len() {
    return std::max(util::usable_memory() / 3, 4 * largest_slab) / largest_slab * largest_slab;
}

// The largest slabs begin where a huge page can, since all smaller ones before them fill one.
void reserve_area() {
    const u64 len = area_len() + largest_slab;
    void* at = mmap(nullptr, len, PROT_READ | PROT_WRITE,
                    MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (at == MAP_FAILED) throw std::bad_alloc();
    const u64 before = -reinterpret_cast<u64>(at) % largest_slab;
    slab = static_cast<u8*>(at) + before + smallest_slab;
    area_left = len - largest_slab - smallest_slab;
}

// Walks over many records need few address look-ups in huge pages. The smaller slabs get their
// pages at once, which is cheaper than one after the other.
void cut_slab() {
    if (!area_left) throw std::bad_alloc();
    madvise(slab, slab_len, slab_len == largest_slab ? MADV_HUGEPAGE : MADV_POPULATE_WRITE);
    slab_left = slab_len;
    area_left -= slab_len;
    slab_len = std::min(slab_len * 2, largest_slab);
}

// A quarter of the area is left to what statements need between two looks at the limit.
u64 usual_limit() {
    return area_len() / 4 * 3 / frame_pool::frame_len;
}

}  // namespace

std::atomic<u64> frame_pool::in_use{0};
std::atomic<u64> frame_pool::limit{0};

u8* frame_pool::take() {
    const std::lock_guard hold(lock);
    if (!slab) reserve_area();
    if (!limit.load(std::memory_order_relaxed)) limit = usual_limit();
    u8* frame;
    if (idle) {
        frame = reinterpret_cast<u8*>(idle);
        idle = idle->next;
    } else {
        if (!slab_left) cut_slab();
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
    limit = frames ? frames : usual_limit();
}

}  // namespace vor::disk_adt
