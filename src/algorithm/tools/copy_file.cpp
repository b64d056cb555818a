#include "algorithm/tools/copy_file.h"

#include <cstdio>
#include <filesystem>
#include <string>

namespace vor {

bool copy(const char* source, const char* destination) {
    const std::string part = std::string(destination) + ".part";
    std::error_code failed;
    if (std::filesystem::copy_file(source, part, std::filesystem::copy_options::overwrite_existing,
                                   failed) &&
        std::rename(part.c_str(), destination) == 0) {
        return true;
    }
    std::remove(part.c_str());
    return false;
}

}  // namespace vor
