#include "algorithm/tools/encodings.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "algorithm/str.h"
#include "algorithm/tools/cp_table.h"
#include "algorithm/utf8.h"

namespace vor::algorithm::str {

namespace {

i32 put(u32 code, unsigned char* out, i32 width, bool little) {
    for (i32 i = 0; i < width; ++i) {
        out[little ? i : width - 1 - i] = static_cast<unsigned char>(code >> 8 * i);
    }
    return width;
}

u32 get(const unsigned char* bytes, i32 width, bool little) {
    u32 code = 0;
    for (i32 i = 0; i < width; ++i) code = code << 8 | bytes[little ? width - 1 - i : i];
    return code;
}

bool is_surrogate(u32 code) {
    return code >= 0xd800 && code <= 0xdfff;
}

bool is_character(u32 code) {
    return code <= 0x10ffff && !is_surrogate(code);
}

// Length of the GB18030 character that begins with bytes a and b, 0 if none does.
u8 gb18030_width(u8 a, u8 b) {
    if (a < 0x80) return 1;
    if (a == 0x80 || a == 0xff || b == 0xff) return 0;
    return b >= 0x40 ? 2 : is_digit(static_cast<char>(b)) ? 4 : 0;
}

template <class Decode, class Encode>
u64 convert(const char* text, u64 length, char** out, Decode decode, Encode encode) {
    *out = nullptr;
    // No character grows by more than half.
    auto* const made = static_cast<unsigned char*>(std::malloc(2 * length + 1));
    if (!made) return 0;
    u64 size = 0;
    for (u64 at = 0; at < length;) {
        unsigned char next[4] = {};  // zeros invalidate a truncated character
        std::copy_n(text + at, std::min<u64>(4, length - at), next);
        u32 code;
        const u32 width = static_cast<u32>(decode(next, code));
        const i32 written = code ? encode(code, made + size) : -1;
        if (written < 0) {
            std::free(made);
            return at;
        }
        at += width;
        size += static_cast<u64>(written);
    }
    void* const fitting = std::realloc(made, size + 1);
    *out = static_cast<char*>(fitting ? fitting : made);
    return size;
}

}  // namespace

i32 encode_ucs2(const u16& code, unsigned char* out, const bool& little) {
    return is_surrogate(code) ? -1 : put(code, out, 2, little);
}

i32 decode_ucs2(const unsigned char* bytes, u16& code, const bool& little) {
    code = static_cast<u16>(get(bytes, 2, little));
    return is_surrogate(code) ? -1 : 2;
}

i32 encode_utf16(const u32& code, unsigned char* out, const bool& little) {
    if (!is_character(code)) return -1;
    if (code < 0x10000) return put(code, out, 2, little);
    put(0xd800 + ((code - 0x10000) >> 10), out, 2, little);
    put(0xdc00 + (code & 0x3ff), out + 2, 2, little);
    return 4;
}

i32 decode_utf16(const unsigned char* bytes, u32& code, const bool& little) {
    code = get(bytes, 2, little);
    if (!is_surrogate(code)) return 2;
    code = ((code - 0xd800) << 10) + get(bytes + 2, 2, little) - 0xdc00 + 0x10000;
    return 4;
}

i32 encode_ucs4(const u32& code, u32& out, const bool& little) {
    return put(code, reinterpret_cast<unsigned char*>(&out), 4, little);
}

i32 decode_ucs4(const unsigned char* bytes, u32& code, const bool& little) {
    code = get(bytes, 4, little);
    return 4;
}

i32 encode_utf32(const u32& code, unsigned char* out, const bool& little) {
    return is_character(code) ? put(code, out, 4, little) : -1;
}

i32 decode_utf32(const unsigned char* bytes, u32& code, const bool& little) {
    code = get(bytes, 4, little);
    return is_character(code) ? 4 : -1;
}

i32 encode_gb18030(const u32& code, unsigned char* out) {
    if (code < 0x80) return put(code, out, 1, false);
    const u32 bytes = code < 0x30000 ? cp_table::u2c()[code] : 0;
    return bytes ? put(bytes, out, bytes > 0xffff ? 4 : 2, false) : -1;
}

i32 decode_gb18030(const unsigned char* bytes, u32& code) {
    const i32 width = gb18030_width(bytes[0], bytes[0] < 0x80 ? 0 : bytes[1]);
    code = 0;
    if (width == 1) {
        code = bytes[0];
    } else if (width == 2) {
        code = cp_table::c2u1()[(bytes[0] - 0x81) * 191 + bytes[1] - 0x40];
    } else if (width == 4 && gb18030_width(bytes[2], bytes[3]) == 4) {
        code = cp_table::c2u2()[(bytes[0] - 0x81) * 12600 + (bytes[1] - 0x30) * 1260 +
                                (bytes[2] - 0x81) * 10 + bytes[3] - 0x30];
    }
    return code ? width : -1;
}

u64 utf82gb18030(const char* text, const u32& length, char** out) {
    return convert(text, length, out, decode_utf8, encode_gb18030);
}

u64 gb180302utf8(const char* text, const u32& length, char** out) {
    return convert(text, length, out, decode_gb18030, encode_utf8);
}

bool utf8pos(const char* p, const u32& after, const u32& before, u8& back, u8& len) {
    for (back = 0; static_cast<u8>(p[-back]) >> 6 == 2; ++back) {
        if (back == before || back == 5) return false;
    }
    const int ones = std::countl_one(static_cast<u8>(p[-back]));
    len = static_cast<u8>(std::max(ones, 1));
    return ones <= 6 && back + after >= len;
}

bool utf16pos(const char* p, const u32& after, u8& back, u8& len, const bool& little) {
    if (after < 2) return false;
    const u32 unit = get(reinterpret_cast<const unsigned char*>(p), 2, little);
    len = is_surrogate(unit) ? 4 : 2;
    back = is_surrogate(unit) && unit >= 0xdc00;
    return 2 * back + after >= len;
}

bool gb18030pos(const char* p, const u32& after, const u32& before, u8& back, u8& len) {
    const auto* const text = reinterpret_cast<const unsigned char*>(p);
    const auto* at = text;
    // Two bytes can belong to one character if the first can lead the second, or if they can be the
    // middle of a four-byte one. Go back until two can't: a character begins between them.
    const auto together = [](u8 a, u8 b) {
        return gb18030_width(a, b) > 1 || (is_digit(static_cast<char>(a)) && b > 0x80);
    };
    while (at > text - before && together(at[-1], at[0])) --at;

    for (;; at += len) {
        const u64 there = static_cast<u64>(text + after - at);
        back = static_cast<u8>(text - at);
        len = gb18030_width(at[0], there > 1 ? at[1] : 0);
        u32 code;
        if (len == 0 || there < len || decode_gb18030(at, code) < 0) return false;
        if (at + len > text) return true;
    }
}

bool is_chinese_utf8(const char* text, const u32& length) {
    return length && is_chinese_unicode(code_at(text, text + length).code);
}

}  // namespace vor::algorithm::str
