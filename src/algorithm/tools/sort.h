// Sorting in place, and merging, in the order of adt/order.h. run_file.h stores sorted data.

#pragma once

#include <algorithm>

#include "adt/order.h"

namespace vor::algorithm::sort::cg {

template <class T>
void heap(T* data, u64 n) {
    std::make_heap(data, data + n, adt::key_less<T>);
    std::sort_heap(data, data + n, adt::key_less<T>);
}

inline void merge_ref_it(u64* data, u64 n) {
    std::sort(data, data + n);
}

// Merges two ascending runs into out, which overlaps neither. Of equal elements those of b come
// first.
template <class T>
void merge_sorted(const T* a, u64 na, const T* b, u64 nb, T* out) {
    std::merge(b, b + nb, a, a + na, out, adt::key_less<T>);
}

}  // namespace vor::algorithm::sort::cg
