// Lookup tables of reflected (least significant bit first) CRCs, by byte value.

#pragma once

#include <array>

#include "adt/types.h"

namespace vor::algorithm {

// polynomial: bit-reversed, such as 0xA001 for the CRC-16 of ARC.
template <class T>
constexpr std::array<T, 256> make_crc_t(T polynomial) {
    std::array<T, 256> table{};
    for (u32 byte = 0; byte < 256; ++byte) {
        T crc = static_cast<T>(byte);
        for (int bit = 0; bit < 8; ++bit) {
            crc = static_cast<T>(crc & 1 ? crc >> 1 ^ polynomial : crc >> 1);
        }
        table[byte] = crc;
    }
    return table;
}

constexpr std::array<u16, 256> make_crc16_t(u16 polynomial) {
    return make_crc_t(polynomial);
}

// The CRC-32 of gzip.
inline constexpr std::array<u32, 256> crc32_t = make_crc_t<u32>(0xEDB88320);

}  // namespace vor::algorithm
