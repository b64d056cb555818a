// The size of a file that need not be open.

#pragma once

#include <filesystem>

#include "adt/types.h"

namespace vor::util {

// Returns false, and leaves size unchanged, when there is no such file.
inline bool file_size(const char* path, i64& size) {
    std::error_code failed;
    const auto bytes = std::filesystem::file_size(path, failed);
    if (failed) return false;
    size = static_cast<i64>(bytes);
    return true;
}

}  // namespace vor::util
