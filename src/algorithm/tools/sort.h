// Heap sort, for what has no room to spare.

#pragma once

#include <algorithm>

#include "adt/types.h"

namespace vor::algorithm::sort::cg {

// Sorts in place, without further memory.
template <class T>
void heap(T* data, u64 n) {
    std::make_heap(data, data + n);
    std::sort_heap(data, data + n);
}

}  // namespace vor::algorithm::sort::cg
