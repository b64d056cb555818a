// The archive inside a backup: a container of files, without index, checksums or compression.
//
//   archive   "QARCV1" | u32 number of members | members, one after another
//   member    u8 name length | name | u64 size | content
//
// Numbers are little-endian and nothing is padded.

#pragma once

#include "adt/vector.h"
#include "pk/new_file.h"

namespace vor::pk {

class tar_v1 {
public:
    struct fi {
        adt::string::xstring name;
        u64 size = 0;
    };

    // Makes an empty archive. Never replaces a file.
    [[nodiscard]] bool create(const adt::string::xstring& path);

    // Appends a file under the path as it is given, which holds at most 255 bytes.
    [[nodiscard]] bool app(const adt::string::xstring& path);

    // The archive is whole and stays. Without it, it goes with this object.
    [[nodiscard]] bool finish();

private:
    new_file archive;
    u32 members = 0;
};

// Recreates the members of an archive in the working directory. False, after a message: none of
// them is there. Members whose names lead elsewhere, or to a file that exists, are such a failure.
[[nodiscard]] bool tar_uk(const adt::string::xstring& path, adt::vector<tar_v1::fi>& members);

}  // namespace vor::pk
