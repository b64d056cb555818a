// Compressed files in the gzip format, read and written by the system itself.
//
//   member    1F 8B | 08 | flags | u32 time | extra flags | system | name 00 | comment 00
//             | u16 header CRC | deflate data | u32 CRC of the content | u32 its length
//
// Flags say which of name, comment and header CRC are present.

#pragma once

#include "adt/xstring.h"
#include "util/new_file.h"

namespace vor::pk {

struct gz_h {  // the flags of a header
    static constexpr u8 fhcrc = 2, fextra = 4, fname = 8, fcomment = 16;
};

// Writes the content as one member with that name. False if writing to `to` has failed.
[[nodiscard]] bool gzip_pk_file(const adt::string::xstring_view& content,
                                const adt::string::xstring& name, util::new_file& to);

// Appends the content of the first member of the file at path. False after a message.
[[nodiscard]] bool gzip_uk_file(const adt::string::xstring& path, util::new_file& to);

}  // namespace vor::pk
