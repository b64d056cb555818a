#include "disk_adt/frame_pool.h"

#include <sys/mman.h>

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "util/process.h"
#include "util/threshold.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>  // reports the use of a frame that was given back
#else
#define ASAN_POISON_MEMORY_REGION(at, n) ((void)(at), (void)(n))
#define ASAN_UNPOISON_MEMORY_REGION(at, n) ((void)(at), (void)(n))
#endif

namespace vor::disk_adt {

namespace {

// All frames lie in one area, which is reserved at once, so that no result can take their place. It
// gets huge pages: faulting one in takes less time than the small pages of two dozen frames, and
// walks over many records need few address look-ups.
constexpr u64 huge_page = 2ul << 20;

std::mutex lock;
// Frames that were given back. Never deleted, since stores may be destroyed after all else.
std::vector<u8*>& idle = *new std::vector<u8*>;
u8* area = nullptr;  // the rest, which was never used
u64 area_left = 0;

util::threshold most_area{"bytes of all frames", ~u64{0}, 2 << 20};

u64 area_len() {
    const u64 usual = std::max(util::usable_memory() / 3, 4 * huge_page) / huge_page * huge_page;
    return std::min<u64>(usual, most_area);
}

bool reserve_area() {
    if (area) return true;
    void* at = mmap(nullptr, area_len() + huge_page, PROT_READ | PROT_WRITE,
                    MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (at == MAP_FAILED) return false;
    area = static_cast<u8*>(at) + -reinterpret_cast<u64>(at) % huge_page;
    area_left = area_len();
    madvise(area, area_left, MADV_HUGEPAGE);
    return true;
}

u8* next_of_area() {
    area_left -= frame_pool::frame_len;
    return std::exchange(area, area + frame_pool::frame_len);
}

// A quarter of the area is left to what statements need between two checks of the limit.
u64 usual_limit() {
    return area_len() / 4 * 3 / frame_pool::frame_len;
}

}  // namespace

std::atomic<u64> frame_pool::in_use{0};
std::atomic<u64> frame_pool::limit{0};

bool frame_pool::reserve() {
    const std::lock_guard hold(lock);
    return reserve_area();
}

void frame_pool::take(u8** frames, u64 count) {
    const std::lock_guard hold(lock);
    if (!reserve_area()) throw std::bad_alloc();
    if (!limit.load(std::memory_order_relaxed)) limit = usual_limit();
    if (idle.size() + area_left / frame_len < count) throw std::bad_alloc();
    // Reserve now: giving them back must not allocate.
    if (idle.capacity() < in_use + count) idle.reserve(2 * (in_use + count));
    in_use += count;
    for (u64 i = 0; i < count; ++i) {
        frames[i] = idle.size() ? idle.back() : next_of_area();
        if (idle.size()) idle.pop_back();
        ASAN_UNPOISON_MEMORY_REGION(frames[i], frame_len);
    }
}

void frame_pool::give(u8* const* frames, u64 count) {
    if (!count) return;
    const std::lock_guard hold(lock);
    for (u64 i = 0; i < count; ++i) {
        idle.push_back(frames[i]);
        ASAN_POISON_MEMORY_REGION(frames[i], frame_len);
    }
    in_use -= count;
}

void frame_pool::set_limit(u64 frames) {
    limit = frames ? std::min(frames, usual_limit()) : usual_limit();
}

}  // namespace vor::disk_adt
