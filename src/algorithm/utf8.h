// Encodes and decodes single code points in UTF-8. Surrogates and overlong forms are accepted.

#pragma once

#include "adt/types.h"

namespace vor::algorithm {

// Writes 1 to 4 bytes and returns their number; -1 above U+10FFFF.
inline i32 encode_utf8(const u32& code, unsigned char* out) {
    const auto tail = [&](int shift) { return static_cast<u8>(0x80 | (code >> shift & 0x3f)); };
    if (code < 0x80) {
        out[0] = static_cast<u8>(code);
        return 1;
    }
    if (code < 0x800) {
        out[0] = static_cast<u8>(0xc0 | code >> 6);
        out[1] = tail(0);
        return 2;
    }
    if (code < 0x10000) {
        out[0] = static_cast<u8>(0xe0 | code >> 12);
        out[1] = tail(6);
        out[2] = tail(0);
        return 3;
    }
    if (code > 0x10ffff) return -1;
    out[0] = static_cast<u8>(0xf0 | code >> 18);
    out[1] = tail(12);
    out[2] = tail(6);
    out[3] = tail(0);
    return 4;
}

// Returns the number of bytes read, or 0xFF, with code 0, for an invalid sequence. There is no
// length parameter: the text must end with a NUL, which ends every sequence. code_point.h reads
// text that may end anywhere.
inline u8 decode_utf8(const unsigned char* bytes, u32& code) {
    const u32 lead = bytes[0];
    const u8 width = lead < 0x80       ? 1
                     : lead >> 5 == 6  ? 2
                     : lead >> 4 == 14 ? 3
                     : lead >> 3 == 30 ? 4
                                       : 0;
    code = width == 1 ? lead : lead & 0x7f >> width;
    for (u8 i = 1; i < width; ++i) {
        if (bytes[i] >> 6 != 2) {
            code = 0;
            return 0xff;
        }
        code = code << 6 | (bytes[i] & 0x3f);
    }
    if (width) return width;
    code = 0;
    return 0xff;
}

}  // namespace vor::algorithm
