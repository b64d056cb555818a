// One character at a time from UTF-8 text that may be cut or damaged anywhere.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::algorithm {

struct code_point {
    u32 code;
    u32 width;  // in bytes
};

// at must lie before end. A byte that begins no valid character is one of its own, its code the
// byte. Surrogates pass: texts can hold them.
inline code_point code_at(const char* at, const char* end) {
    const auto byte = [at](u32 i) { return u32(u8(at[i])); };
    const u32 lead = byte(0);
    const u32 width = lead < 0xc2 ? 1 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : lead < 0xf5 ? 4 : 1;
    if (width == 1 || u64(end - at) < width) return {lead, 1};

    u32 code = lead & (0x7f >> width);
    for (u32 i = 1; i < width; ++i) {
        if ((byte(i) & 0xc0) != 0x80) return {lead, 1};
        code = code << 6 | (byte(i) & 0x3f);
    }
    constexpr u32 least[] = {0, 0, 0x80, 0x800, 0x10000};
    if (code < least[width] || code > 0x10ffff) return {lead, 1};
    return {code, width};
}

// So many bytes of a text at most, without a part of a character at the end.
inline adt::string::xstring_view beginning(const adt::string::xstring_view& text, u64 most) {
    if (text.length <= most) return text;
    while (most && (u8(text.data[most]) & 0xc0) == 0x80) --most;
    return {text.data, most};
}

}  // namespace vor::algorithm
