// Files as texts of bytes.

#pragma once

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
