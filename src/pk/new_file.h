// A file that packing or unpacking makes. It never touches a file that is there already, and it
// goes again unless all of it was written.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::pk {

// Whether a name that stands inside an archive may name a file: one in the working directory.
bool is_plain_name(const adt::string::xstring& name);

class new_file {
public:
    new_file() = default;
    ~new_file();  // removes the file unless it was kept
    new_file(const new_file&) = delete;
    new_file& operator=(const new_file&) = delete;

    [[nodiscard]] bool create(const adt::string::xstring& path);  // false also when it exists

    [[nodiscard]] bool write(const void* from, u64 n);  // behind what was written so far
    [[nodiscard]] bool overwrite(u64 at, const void* from, u64 n);
    u64 length() const { return end; }

    [[nodiscard]] bool close();  // the file is whole, but still goes with this object
    void keep() { kept = true; }

private:
    adt::string::xstring path;
    int fd = -1;
    u64 end = 0;
    bool kept = true;
};

}  // namespace vor::pk
