#include "util/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <future>
#include <vector>

#include "util/process.h"
#include "util/threshold.h"

namespace vor::util {

static threshold waits_at_once{"waits for the device at once", 16, 2};
static threshold worth_threads{"microseconds of waiting worth threads", 3000, 0};

// A thread's whole stack counts as used memory, even after its end: the C library keeps it for the
// next one. Where memory is scarce, several stacks would leave too little for statements.
constexpr u64 memory_for_a_thread = 64ul << 20;

void side_by_side(u64 count, u64 threads, const std::function<void(u64)>& work) {
    std::atomic<u64> taken = 0;
    const auto take = [&] {
        for (u64 i; (i = taken++) < count;) work(i);
    };
    const u64 most = std::min({count, threads, usable_memory() / memory_for_a_thread + 1});
    std::vector<std::future<void>> others;
    try {
        while (others.size() + 1 < most) others.push_back(std::async(std::launch::async, take));
    } catch (const std::exception&) {
        // No more threads or memory available: the running threads do all the work.
    }
    take();
    for (std::future<void>& other : others) other.get();
}

void wait_side_by_side(u64 count, const std::function<void(u64)>& work) {
    using std::chrono::steady_clock;
    const auto enough = steady_clock::now() + std::chrono::microseconds(worth_threads);
    u64 done = 0;
    while (done < count && steady_clock::now() < enough) work(done++);
    side_by_side(count - done, waits_at_once, [&](u64 i) { work(done + i); });
}

}  // namespace vor::util
