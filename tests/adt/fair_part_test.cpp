#include "adt/fair_part.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <list>
#include <thread>

#include "adt/vector.h"

namespace vor::adt {
namespace {

constexpr u64 most = 512ul << 20;

using reserve = void (vector<u8>::*)(u64);

// Allocates blocks until it is refused or has that many bytes. Returns how many it got.
u64 fill(std::list<vector<u8>>& blocks, u64 bytes, reserve take = &vector<u8>::reserve_exact) {
    constexpr u64 block = 100000;
    u64 got = 0;
    try {
        for (; got < bytes; got += block) {
            blocks.emplace_back();
            (blocks.back().*take)(block);
        }
    } catch (const std::bad_alloc&) {
    }
    return got;
}

TEST(fair_part, greedy_thread_leaves_the_others_theirs) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP();  // the sanitizers' own data is far larger
#endif
    rlimit before;
    ASSERT_EQ(getrlimit(RLIMIT_DATA, &before), 0);
    const rlimit small = {most, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_DATA, &small), 0);

    std::list<vector<u8>> greedy;
    u64 others[2] = {};
    {
        const fair_part mine;
        EXPECT_GT(fill(greedy, most, &vector<u8>::reserve_raw), most / 2);
        for (u64& got : others) {
            std::thread([&got] {
                const fair_part mine;
                std::list<vector<u8>> blocks;
                got = fill(blocks, most / 64);
            }).join();
        }
        EXPECT_LT(fill(greedy, most), most / 64);
        greedy.clear();
        EXPECT_GT(fill(greedy, most), most / 2);
    }
    greedy.clear();
    setrlimit(RLIMIT_DATA, &before);
    for (const u64 got : others) EXPECT_GE(got, most / 64);
}

}  // namespace
}  // namespace vor::adt
