// Files as texts of bytes.

#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "adt/xstring.h"

inline std::string word(u64 w) {
    return std::string(reinterpret_cast<const char*>(&w), sizeof w);
}

inline void save(const vor::adt::string::xstring& path, const std::string& bytes) {
    std::ofstream(path.data, std::ios::binary) << bytes;
}
inline std::string load(const vor::adt::string::xstring& path) {
    std::ifstream file(path.data, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

// Makes this process's reads of that file, which it has open, fail.
inline void make_unreadable(const vor::adt::string::xstring& path) {
    const int only_written = ::open("/dev/null", O_WRONLY);
    for (const auto& open_file : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code gone;
        if (read_symlink(open_file.path(), gone) == path.data)
            ::dup2(only_written, std::stoi(open_file.path().filename()));
    }
    ::close(only_written);
}
