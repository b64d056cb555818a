// An unnamed file for what a build can't keep in memory. A killed process leaves nothing behind.

#pragma once

#include "disk_adt/rec_file.h"

namespace vor::disk_adt {

class spool {
public:
    // The first append makes the file beside that path, which others may build at meanwhile. It
    // loses its name at once; the name ends like the path, for whoever cleans up after a kill.
    explicit spool(const adt::string::xstring& path) : path(path) {}

    [[nodiscard]] bool append(const void* bytes, u64 n);
    [[nodiscard]] bool read(u64 at, void* to, u64 n) const;  // all n bytes, or false
    u64 size() const { return end; }

private:
    adt::string::xstring path;
    rec_file file;
    u64 end = 0;
};

}  // namespace vor::disk_adt
