// A directory of a test's own, which goes with everything in it.

#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include "adt/xstring.h"

class temp_dir {
public:
    temp_dir() : path((std::filesystem::temp_directory_path() / "qel_XXXXXX").string()) {
        if (!mkdtemp(path.data())) abort();
    }
    ~temp_dir() { std::filesystem::remove_all(path); }
    temp_dir(const temp_dir&) = delete;
    temp_dir& operator=(const temp_dir&) = delete;

    // The path of a file in it.
    vor::adt::string::xstring operator/(const char* name) const {
        const std::string file = path + "/" + name;
        return {file.data(), file.size()};
    }

    std::string path;
};
