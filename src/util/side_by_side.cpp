#include "util/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <future>
#include <vector>

namespace vor::util {

void side_by_side(u64 count, u64 threads, const std::function<void(u64)>& work) {
    std::atomic<u64> taken = 0;
    const auto take = [&] {
        for (u64 i; (i = taken++) < count;) work(i);
    };
    std::vector<std::future<void>> others;
    try {
        while (others.size() + 1 < std::min(count, threads))
            others.push_back(std::async(std::launch::async, take));
    } catch (const std::exception&) {
        // No more threads or memory to be had: those that run do all the work.
    }
    take();
    for (std::future<void>& other : others) other.get();
}

}  // namespace vor::util
