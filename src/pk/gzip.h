// Compressed files in the gzip format, read and written by the system itself.
//
//   member    1F 8B | 08 | flags | u32 time | extra flags | system | name 00 | comment 00
//             | u16 header CRC | deflate data | u32 CRC of the content | u32 its length
//
// Flags tell which of name, comment and header CRC are there.

#pragma once

#include "adt/xstring.h"

namespace vor::pk {

struct gz_h {
    static constexpr u8 fhcrc = 2, fextra = 4, fname = 8, fcomment = 16;

    u8 flags = 0;
    u32 time = 0;
    adt::string::xstring name;
    adt::string::xstring comment;
};

// Compresses the file into path + ".gz", which must not exist yet. False: nothing is left of it.
[[nodiscard]] bool gzip_pk_file(const adt::string::xstring& path);

// Decompresses the first member of a file into a new one: the name from the header, which may not
// lead out of the working directory, else the path without its last three characters. header.name
// tells which. False, after a message: nothing is left of it, and no other file was touched.
[[nodiscard]] bool gzip_uk_file(const adt::string::xstring& path, gz_h& header);

}  // namespace vor::pk
