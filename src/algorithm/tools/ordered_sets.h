// Sets as ascending arrays of numbers, or of elements with a numeric key such as &row::id. Elements
// of a and b with equal keys pair up one to one. out has room for the result and overlaps neither;
// returns the number of elements written.

#pragma once

#include <algorithm>
#include <functional>

#include "adt/types.h"

namespace vor::algorithm {

// Of a pair, a's element is kept.
template <class T, class Key = std::identity>
u64 set_union(const T* a, u64 na, const T* b, u64 nb, T* out, Key key = {}) {
    return static_cast<u64>(std::ranges::set_union(a, a + na, b, b + nb, out, {}, key, key).out -
                            out);
}

// The elements of a that have no partner in b.
template <class T, class Key = std::identity>
u64 set_complement(const T* a, u64 na, const T* b, u64 nb, T* out, Key key = {}) {
    return static_cast<u64>(
        std::ranges::set_difference(a, a + na, b, b + nb, out, {}, key, key).out - out);
}

}  // namespace vor::algorithm
