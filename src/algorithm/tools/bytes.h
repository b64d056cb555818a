// Bytes as hexadecimal and binary text, and byte order. str.h has hex_from_raw and hex_to_raw.
// Names that end in _r change their argument in place.

#pragma once

#include <algorithm>

#include "adt/types.h"
#include "adt/xstring.h"
#include "algorithm/str.h"

namespace vor::algorithm::str {

// ---- text

// The text of every number of `width` digits, with `bits` bits to a digit.
template <u32 width, u32 bits>
struct digits_t {
    char text[1 << width * bits][width + 1] = {};

    constexpr digits_t() {
        for (u32 n = 0; n < 1 << width * bits; ++n) {
            for (u32 i = 0; i < width; ++i) {
                text[n][i] = xstring::hex_t[n >> (width - 1 - i) * bits & ((1 << bits) - 1)];
            }
        }
    }
    constexpr const char* operator[](u8 n) const { return text[n]; }
};

inline constexpr digits_t<2, 4> hex_t;  // "00" to "ff"
inline constexpr digits_t<4, 1> h2b_t;  // "0000" to "1111"

// The digits of 0 to 15. 10 to 15 follow in upper case, 6 places further on.
inline constexpr char b2h_t[] = "0123456789abcdefABCDEF";

inline bool hex_to_raw(char* out, const char* hex, const u64& length) {
    return hex_to_raw(out, xstring_view(hex, length));
}

// The value of one digit. For any other byte, returns false and leaves out unchanged.
inline bool hex_u8(const u8& digit, u8& out) {
    const char c = static_cast<char>(digit);
    if (!is_hex_digit(c)) return false;
    out = static_cast<u8>(hex_code(&c, 1));
    return true;
}

// Hexadecimal digits to binary ones and back, aligned at the lowest digit: "101" is "5". Empty if
// the text contains any other character.
xstring h2b(const xstring& hex);
xstring b2h(const xstring& bits, const bool& upper);

// The value of the last eight binary digits. False at the first other character.
inline bool b2c(const char* text, const u64& length, u8& out) {
    out = 0;
    for (u64 i = 0; i < length; ++i) {
        out = static_cast<u8>(out << 1);
        if (text[i] != '0' && text[i] != '1') return false;
        out |= text[i] == '1';
    }
    return true;
}
// Stops at the first other character, which counts as a 0.
inline u8 b2c(const xstring& bits) {
    u8 out;
    b2c(bits.data, bits.length, out);
    return out;
}

// Writes eight binary digits, without a NUL.
inline void c2b(char* out, const u8& byte) {
    std::copy_n(h2b_t[byte & 15], 4, std::copy_n(h2b_t[byte >> 4], 4, out));
}
inline xstring c2b(const u8& byte) {
    xstring bits(8, 0);
    c2b(bits.data, byte);
    return bits;
}

// ---- byte order

constexpr bool is_be() {
    return false;
}
constexpr bool is_le() {
    return true;
}

inline void sw_endian_r(char* bytes, const u32& count) {
    std::reverse(bytes, bytes + count);
}
inline void sw_endian(char* to, const char* from, const u32& count) {
    std::copy_n(from, count, to);
    sw_endian_r(to, count);
}

inline void u16_sw_ed_r(u16& value) {
    value = __builtin_bswap16(value);
}
inline void u32_sw_ed_r(u32& value) {
    value = __builtin_bswap32(value);
}
inline void u64_sw_ed_r(u64& value) {
    value = __builtin_bswap64(value);
}

}  // namespace vor::algorithm::str
