#include "algorithm/misc.h"

#include <algorithm>
#include <memory>
#include <random>
#include <utility>

namespace vor::algorithm {

u64 lvst_dis_v1(const char* a, u64 na, const char* b, u64 nb) {
    if (na < nb) {
        std::swap(a, b);
        std::swap(na, nb);
    }
    // row[j]: distance between what has been read of a and the first j bytes of b.
    constexpr u64 most_on_stack = 256;
    u64 on_stack[most_on_stack + 1];
    std::unique_ptr<u64[]> on_heap;
    if (nb > most_on_stack) on_heap = std::make_unique<u64[]>(nb + 1);
    u64* const row = on_heap ? on_heap.get() : on_stack;

    for (u64 j = 0; j <= nb; ++j) row[j] = j;
    for (u64 i = 0; i < na; ++i) {
        u64 replaced = row[0];
        row[0] = i + 1;
        for (u64 j = 0; j < nb; ++j) {
            const u64 other_edit = std::min(row[j], row[j + 1]) + 1;
            replaced += a[i] != b[j];
            replaced = std::exchange(row[j + 1], std::min(other_edit, replaced));
        }
    }
    return row[nb];
}

u64 rnd_bw(u64 lo, u64 hi) {
    thread_local std::mt19937_64 draw{std::random_device()()};
    return std::uniform_int_distribution<u64>(lo, hi)(draw);
}

}  // namespace vor::algorithm
