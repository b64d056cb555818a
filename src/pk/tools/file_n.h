// Reading a member of an archive (pk/tar.h) piece by piece from the archive's open file.

#pragma once

#include <algorithm>
#include <cstdio>

#include "adt/types.h"

namespace vor::pk {

struct member_source {
    FILE* file = nullptr;  // positioned at the member's next byte
    u64 size = 0;
    u64 done = 0;
};

// Reads up to n bytes and returns how many it got; fewer than expected: the archive is truncated.
// end: the member is complete.
inline u64 file_n(member_source* from, const u64& n, char* buffer, bool& end) {
    if (!from || !from->file) return 0;
    const u64 came = std::fread(buffer, 1, std::min(n, from->size - from->done), from->file);
    from->done += came;
    end = from->done == from->size;
    return came;
}

}  // namespace vor::pk
