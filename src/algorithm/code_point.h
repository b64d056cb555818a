// Decodes one character at a time from UTF-8 text that may be truncated or damaged anywhere.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::algorithm {

struct code_point {
    u32 code;
    u32 width;  // in bytes
};

// at must be before end. A byte that begins no valid character counts as a character whose code is
// the byte. Surrogates are accepted: texts can contain them.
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

// Ideographs, their parts and strokes, Bopomofo.
inline bool is_chinese_unicode(const u32& code) {
    static constexpr struct {
        u32 from, to;
    } blocks[] = {
        {0x4e00, 0x9fff},    // unified ideographs
        {0x3400, 0x4dbf},    // extension A
        {0x20000, 0x2a6df},  // B
        {0x2a700, 0x2ebef},  // C to F
        {0x30000, 0x3134f},  // G
        {0xf900, 0xfaff},    // compatibility ideographs
        {0x2f800, 0x2fa1f},  // their supplement
        {0x2e80, 0x2fd5},    // radicals
        {0x2ff0, 0x2ffb},    // ideographic description
        {0x3100, 0x312f},    // Bopomofo
        {0x31a0, 0x31ef},    // its extension, strokes
        {0x3007, 0x3007},    // zero
        {0xe400, 0xe5e8},    // private use by older forms of GB18030
        {0xe600, 0xe6cf},   {0xe815, 0xe86f},
    };
    for (auto& block : blocks) {
        if (block.from <= code && code <= block.to) return true;
    }
    return false;
}

// The start of a text, at most `most` bytes, without a partial character at the end.
inline adt::string::xstring_view beginning(const adt::string::xstring_view& text, u64 most) {
    if (text.length <= most) return text;
    while (most && (u8(text.data[most]) & 0xc0) == 0x80) --most;
    return {text.data, most};
}

}  // namespace vor::algorithm
