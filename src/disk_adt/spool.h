// An unnamed file for what a build can't keep in memory. A killed process leaves nothing behind.

#pragma once

#include "disk_adt/rec_file.h"

namespace vor::disk_adt {

class spool {
public:
    // The first append makes the file, in the directory (so on the disk) of the one being built.
    explicit spool(const adt::string::xstring& built) : built(built) {}

    // All n bytes, or false after a message.
    [[nodiscard]] bool append(const void* bytes, u64 n);
    [[nodiscard]] bool read(u64 at, void* to, u64 n) const;
    u64 size() const { return end; }

private:
    adt::string::xstring built;
    rec_file file;
    u64 end = 0;
};

}  // namespace vor::disk_adt
