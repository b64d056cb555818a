// Substring search. Ranges are [begin, end], both inclusive: a whole text of n bytes is [0, n - 1],
// an empty range has end = begin - 1. Results are positions in the text, -1 for not found; an empty
// pattern is never found.

#pragma once

#include <cstring>

#include "adt/types.h"

namespace vor::algorithm {

// Start of the first occurrence of the n-byte pattern that lies wholly inside [begin, end].
inline i64 first(const char* text, i64 begin, i64 end, const char* pattern, u64 n) {
    if (n == 0 || end < begin) return -1;
    const u64 length = static_cast<u64>(end - begin + 1);
    const void* hit = n == 1 ? std::memchr(text + begin, pattern[0], length)  // half the work
                             : memmem(text + begin, length, pattern, n);
    return hit ? static_cast<const char*>(hit) - text : -1;
}

// Start of the last such occurrence.
inline i64 last(const char* text, i64 begin, i64 end, const char* pattern, u64 n) {
    if (n == 0 || end < begin || static_cast<u64>(end - begin + 1) < n) return -1;
    u64 starts = static_cast<u64>(end - begin + 1) - n + 1;  // places where it could begin
    while (const void* hit = memrchr(text + begin, pattern[0], starts)) {
        const char* at = static_cast<const char*>(hit);
        if (std::memcmp(at, pattern, n) == 0) return at - text;
        starts = static_cast<u64>(at - (text + begin));
        if (starts == 0) break;
    }
    return -1;
}

}  // namespace vor::algorithm
