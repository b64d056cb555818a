#include "util/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <future>
#include <vector>

#include "util/process.h"

namespace vor::util {

// A stack counts whole, and the system's library keeps it for the next thread: statements would
// lack what several of them take from little memory.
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
        // No more threads or memory to be had: those that run do all the work.
    }
    take();
    for (std::future<void>& other : others) other.get();
}

}  // namespace vor::util
