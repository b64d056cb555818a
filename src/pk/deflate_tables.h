// What the compressor and the decompressor share: the constant tables of the deflate format, its
// canonical codes, the checksum.

#pragma once

#include <array>

#include "adt/types.h"
#include "algorithm/crc.h"

namespace vor::pk {

inline constexpr u32 window_length = 32768;  // how far back a copy reaches
inline constexpr u32 end_of_block = 256;
inline constexpr u32 literal_codes = 286, distance_codes = 30, length_codes = 19;

// Block types.
enum class block : u8 { stored = 0, fixed = 1, dynamic = 2 };

// A code stands for base plus the value of its extra bits.
struct range_code {
    u16 base;
    u8 extra_bits;
};

// Codes 257 to 285: the length of a copy.
inline constexpr range_code length_ranges[29] = {
    {3, 0},  {4, 0},  {5, 0},  {6, 0},   {7, 0},   {8, 0},   {9, 0},   {10, 0},  {11, 1}, {13, 1},
    {15, 1}, {17, 1}, {19, 2}, {23, 2},  {27, 2},  {31, 2},  {35, 3},  {43, 3},  {51, 3}, {59, 3},
    {67, 4}, {83, 4}, {99, 4}, {115, 4}, {131, 5}, {163, 5}, {195, 5}, {227, 5}, {258, 0}};

// The distance of a copy.
inline constexpr range_code distance_ranges[distance_codes] = {
    {1, 0},     {2, 0},     {3, 0},     {4, 0},      {5, 1},      {7, 1},
    {9, 2},     {13, 2},    {17, 3},    {25, 3},     {33, 4},     {49, 4},
    {65, 5},    {97, 5},    {129, 6},   {193, 6},    {257, 7},    {385, 7},
    {513, 8},   {769, 8},   {1025, 9},  {1537, 9},   {2049, 10},  {3073, 10},
    {4097, 11}, {6145, 11}, {8193, 12}, {12289, 12}, {16385, 13}, {24577, 13}};

// The order in which the lengths of the length codes are sent.
inline constexpr u8 length_order[length_codes] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                  11, 4,  12, 3, 13, 2, 14, 1, 15};

// Code lengths of the fixed literal and length code.
constexpr std::array<u8, 288> make_fixed_lengths() {
    std::array<u8, 288> lengths{};
    for (u32 symbol = 0; symbol < lengths.size(); ++symbol)
        lengths[symbol] = symbol < 144 ? 8 : symbol < 256 ? 9 : symbol < 280 ? 7 : 8;
    return lengths;
}
inline constexpr std::array<u8, 288> fixed_lengths = make_fixed_lengths();

constexpr std::array<u8, 32> make_fixed_distances() {
    std::array<u8, 32> lengths{};
    for (u8& length : lengths) length = 5;
    return lengths;
}
inline constexpr std::array<u8, 32> fixed_distances = make_fixed_distances();

// Calls use(symbol, code) for each symbol that has a length, in the order of the canonical codes.
// Codes are in sending order: the first bit is the lowest.
template <class Use>
void for_each_code(const u8* lengths, u32 count, Use use) {
    u32 next = 0;
    for (u32 length = 1; length <= 15; ++length, next <<= 1) {
        for (u32 symbol = 0; symbol < count; ++symbol) {
            if (lengths[symbol] != length) continue;
            u32 sent = 0;
            for (u32 bit = 0; bit < length; ++bit) sent = sent << 1 | (next >> bit & 1);
            use(symbol, sent);
            ++next;
        }
    }
}

// Start with all ones; the checksum is the complement of the last result.
inline u32 crc_of(u32 crc, const char* bytes, u64 n) {
    for (u64 i = 0; i < n; ++i)
        crc = crc >> 8 ^ algorithm::crc32_t[(crc ^ static_cast<u8>(bytes[i])) & 0xFF];
    return crc;
}

}  // namespace vor::pk
