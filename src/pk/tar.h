// The archive inside a backup: a container of files, without index, checksums or compression.
//
//   archive   "QARCV1" | u32 number of members | members, one after another
//   member    u8 name length | name | u64 size | content
//
// Numbers are little-endian and nothing is padded.

#pragma once

#include "adt/vector.h"
#include "util/new_file.h"

namespace vor::pk {

class tar_v1 {
public:
    struct fi {  // a member
        adt::string::xstring name;
        adt::string::xstring_view content;
    };

    // Writes an archive to an empty file.
    explicit tar_v1(util::new_file& to) : file(to) {}

    static constexpr u64 longest_name = 255;

    // Begins a member: everything written to the file until the next one is its content.
    [[nodiscard]] bool app(const adt::string::xstring& name);

    // Until this is called, the archive reads as empty.
    [[nodiscard]] bool finish();

private:
    bool end_member();

    util::new_file& file;
    u64 content = 0;  // start of the last member's content; 0: no member yet
    u32 members = 0;
};

// The members of an archive in memory, which must outlive them. False if it isn't an archive.
[[nodiscard]] bool tar_uk(const adt::string::xstring_view& archive,
                          adt::vector<tar_v1::fi>& members);

}  // namespace vor::pk
