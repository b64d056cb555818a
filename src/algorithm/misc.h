// Small algorithms that stand alone: sets as ascending arrays, edit distance, random numbers,
// copying a file.

#pragma once

#include <algorithm>
#include <functional>

#include "adt/types.h"

namespace vor::algorithm {

// Both arrays ascend by key(element), an integer; out has room for both and overlaps neither. Equal
// keys of a and b pair off, a's element stays. Returns the number of elements written.
template <class T, class Key = std::identity>
u64 set_union(const T* a, u64 na, const T* b, u64 nb, T* out, Key key = {}) {
    const T *const a_end = a + na, *const b_end = b + nb;
    T* at = out;
    while (a != a_end && b != b_end) {
        const auto ka = std::invoke(key, *a), kb = std::invoke(key, *b);
        *at++ = kb < ka ? *b : *a;
        a += ka <= kb;
        b += kb <= ka;
    }
    at = std::copy(b, b_end, std::copy(a, a_end, at));
    return static_cast<u64>(at - out);
}

// The elements of a whose key is not in b. An element of b cancels one of a.
template <class T, class Key = std::identity>
u64 set_complement(const T* a, u64 na, const T* b, u64 nb, T* out, Key key = {}) {
    const T *const a_end = a + na, *const b_end = b + nb;
    T* at = out;
    while (a != a_end && b != b_end) {
        const auto ka = std::invoke(key, *a), kb = std::invoke(key, *b);
        if (ka < kb) *at++ = *a;
        a += ka <= kb;
        b += kb <= ka;
    }
    at = std::copy(a, a_end, at);
    return static_cast<u64>(at - out);
}

// Edit distance: insertions, deletions and replacements of single bytes that turn a into b.
u64 lvst_dis_v1(const char* a, u64 na, const char* b, u64 nb);

// Uniform in [lo, hi]. Threads draw independently.
u64 rnd_bw(u64 lo, u64 hi);

}  // namespace vor::algorithm

namespace vor {

// Copies a whole file. False when that failed: the destination is then as it was.
[[nodiscard]] bool copy(const char* source, const char* destination);

}  // namespace vor
