// Files of bytes that are written in runs and read in slices, for external sorting. Both functions
// return false if not everything was written or read.

#pragma once

#include <fstream>

#include "adt/xstring.h"

namespace vor::algorithm::sort::cg::external {

// Without append, the old content is lost.
inline bool write_str(const char* path, const char* data, const u64& length, const bool& append) {
    std::ofstream file(path, std::ios::binary | (append ? std::ios::app : std::ios::trunc));
    file.write(data, static_cast<i64>(length));
    file.close();
    return file.good();
}

inline bool read_splice(const adt::string::xstring& path, char* buf, i64 offset,
                        const u64& length) {
    std::ifstream file(path.data ? path.data : "", std::ios::binary);
    return file.seekg(offset).read(buf, static_cast<i64>(length)).good();
}

}  // namespace vor::algorithm::sort::cg::external
