// Merge sort, and heap sort for what has no room to spare. The merge sort turns equal elements
// round: where a run on the left meets an equal element on the right, the right one goes first.

#pragma once

#include <algorithm>

#include "adt/types.h"

namespace vor::algorithm::sort::cg {

// Merges two ascending runs into out, which overlaps neither.
template <class T, class Less>
void merge_sorted(const T* a, u64 na, const T* b, u64 nb, T* out, Less less) {
    const T* const a_end = a + na;
    const T* const b_end = b + nb;
    while (a != a_end && b != b_end) *out++ = less(*a, *b) ? *a++ : *b++;
    std::copy(b, b_end, std::copy(a, a_end, out));
}

// Sorts data ascending. scratch has room for n elements.
template <class T, class Less>
void merge_sort(T* data, u64 n, T* scratch, Less less) {
    constexpr u64 short_run = 8;  // sorted by insertion
    for (u64 from = 0; from < n; from += short_run) {
        const u64 to = std::min(from + short_run, n);
        for (u64 i = from + 1; i < to; ++i) {
            const T x = data[i];
            u64 at = i;
            for (; at > from && !less(data[at - 1], x); --at) data[at] = data[at - 1];
            data[at] = x;
        }
    }

    T* sorted = data;
    T* other = scratch;
    for (u64 width = short_run; width < n; width *= 2) {
        for (u64 from = 0; from < n; from += 2 * width) {
            const u64 na = std::min(width, n - from);
            const u64 nb = std::min(width, n - from - na);
            merge_sorted(sorted + from, na, sorted + from + na, nb, other + from, less);
        }
        std::swap(sorted, other);
    }
    if (sorted != data) std::copy(sorted, sorted + n, data);
}

// Sorts in place, without further memory.
template <class T>
void heap(T* data, u64 n) {
    std::make_heap(data, data + n);
    std::sort_heap(data, data + n);
}

}  // namespace vor::algorithm::sort::cg
