// A temporary directory, removed at the end with everything in it. It lies in memory if there is
// room: tests that create thousands of databases would mostly wait for the disk.

#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include "adt/xstring.h"

class temp_dir {
public:
    temp_dir() : path(parent() + "/qel_XXXXXX") {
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

private:
    static std::string parent() {
        const std::string memory = "/dev/shm";
        std::error_code none;
        const auto space = std::filesystem::space(memory, none);
        const bool has_room = !none && space.available >> 30;
        return has_room && !getenv("TMPDIR") ? memory
                                             : std::filesystem::temp_directory_path().string();
    }
};
