// Single bits, bit fields and rotation. Names that end in _r change their first argument in place.
//
// Bit k of an integer has the weight 2^k. In a string of bytes, bits count from the front: bit 0 is
// the highest of the first byte.

#pragma once

#include <algorithm>
#include <bit>
#include <concepts>
#include <functional>

#include "adt/types.h"

namespace vor::algorithm::str {

// ---- integers

// Bit k of n bits goes to bit n - 1 - k.
template <std::unsigned_integral T>
constexpr T bit_rev(const T& value) {
    u64 v = value;
    const auto exchange = [&v](int by, u64 low) { v = (v >> by & low) | (v & low) << by; };
    exchange(1, 0x5555555555555555);
    exchange(2, 0x3333333333333333);
    exchange(4, 0x0f0f0f0f0f0f0f0f);
    return static_cast<T>(__builtin_bswap64(v) >> (64 - 8 * sizeof(T)));
}
template <std::unsigned_integral T>
constexpr void bit_rev_r(T& value) {
    value = bit_rev(value);
}

inline constexpr auto& u8_bit_rev = bit_rev<u8>;
inline constexpr auto& u16_bit_rev = bit_rev<u16>;
inline constexpr auto& u32_bit_rev = bit_rev<u32>;
inline constexpr auto& u64_bit_rev = bit_rev<u64>;
inline constexpr auto& u8_bit_rev_r = bit_rev_r<u8>;
inline constexpr auto& u16_bit_rev_r = bit_rev_r<u16>;
inline constexpr auto& u32_bit_rev_r = bit_rev_r<u32>;
inline constexpr auto& u64_bit_rev_r = bit_rev_r<u64>;

constexpr u8 u8_bit_flip(const u8& value) {
    return static_cast<u8>(~value);
}
constexpr void u8_bit_flip_r(u8& value) {
    value = u8_bit_flip(value);
}

constexpr bool u8_bit_get(const u8& value, const u8& k) {
    return value >> k & 1;
}
constexpr void u8_bit_get_r(const u8& value, const u8& k, bool& out) {
    out = u8_bit_get(value, k);
}

constexpr u8 u8_bit_set(const u8& value, const u8& k, const bool& on) {
    return static_cast<u8>(on ? value | 1 << k : value & ~(1 << k));
}
constexpr void u8_bit_set_r(u8& value, const u8& k, const bool& on) {
    value = u8_bit_set(value, k, on);
}

// Combines the bits low to high, both included, with those of by. The others stay.
template <class Op>
constexpr u8 on_field(const u8& value, const u8& by, const u8& low, const u8& high) {
    const int field = ((2 << high) - 1) & ~((1 << low) - 1);
    return static_cast<u8>((value & ~field) | (Op()(value, by) & field));
}
template <class Op>
constexpr void on_field_r(u8& value, const u8& by, const u8& low, const u8& high) {
    value = on_field<Op>(value, by, low, high);
}

inline constexpr auto& pa = on_field<std::bit_and<int>>;
inline constexpr auto& po = on_field<std::bit_or<int>>;
inline constexpr auto& px = on_field<std::bit_xor<int>>;
inline constexpr auto& pa_r = on_field_r<std::bit_and<int>>;
inline constexpr auto& po_r = on_field_r<std::bit_or<int>>;
inline constexpr auto& px_r = on_field_r<std::bit_xor<int>>;

// To the left, or to the right when count is negative.
template <std::unsigned_integral T>
constexpr T rot(const T& value, const i8& count) {
    return std::rotl(value, count);
}
template <std::unsigned_integral T>
constexpr void rot_r(T& value, const i8& count) {
    value = rot(value, count);
}

inline constexpr auto& loop = rot<u8>;
inline constexpr auto& loop_r = rot_r<u8>;

template <std::unsigned_integral T>
constexpr u8 count_of_1(const T& value) {
    return static_cast<u8>(std::popcount(value));
}

// ---- strings of bytes

inline void mem_bit_rev_r(char* bytes, const u32& count) {
    std::reverse(bytes, bytes + count);
    std::transform(bytes, bytes + count, bytes, u8_bit_rev);
}
inline void mem_bit_rev(const char* from, char* to, const u32& count) {
    std::copy_n(from, count, to);
    mem_bit_rev_r(to, count);
}

inline void mem_bit_flip(const char* from, char* to, const u32& count) {
    std::transform(from, from + count, to, u8_bit_flip);
}
inline void mem_bit_flip_r(char* bytes, const u32& count) {
    mem_bit_flip(bytes, bytes, count);
}

inline bool mem_bit_get(const char* bytes, const u32& k) {
    return bytes[k / 8] >> (7 - k % 8) & 1;
}
inline void mem_bit_set_r(char* bytes, const u32& k, const bool& on) {
    char& byte = bytes[k / 8];
    byte = static_cast<char>(u8_bit_set(static_cast<u8>(byte), static_cast<u8>(7 - k % 8), on));
}

// ---- the bits s to e of a string, both included

// Position of the first bit in [at, end) that is on (or off), end if there is none.
inline u32 find_bit(const char* bytes, u32 at, u32 end, bool on) {
    while (at < end && mem_bit_get(bytes, at) != on) ++at;
    return at;
}

template <bool on>
bool is_all(const char* bytes, const u8& s, const u8& e) {
    return find_bit(bytes, s, e + 1u, !on) > e;
}

// Doesn't look at bit e.
template <bool on>
bool is_any(const char* bytes, const u8& s, const u8& e) {
    return find_bit(bytes, s, e, on) < e;
}

// Relative to s; e - s if there is no such bit.
template <bool on>
u8 first_bit(const char* bytes, const u8& s, const u8& e) {
    return static_cast<u8>(find_bit(bytes, s, e, on) - s);
}

// Relative to s; 0 if there is no such bit.
template <bool on>
u8 last_bit(const char* bytes, const u8& s, const u8& e) {
    u32 at = std::max(s, e);
    while (at > s && mem_bit_get(bytes, at) != on) --at;
    return static_cast<u8>(at - s);
}

template <bool on>
u32 count_bits(const char* bytes, const u8& s, const u8& e) {
    u32 n = 0;
    for (u32 at = s; at <= e; ++at) n += mem_bit_get(bytes, at) == on;
    return n;
}

inline constexpr auto& is_all_0 = is_all<false>;
inline constexpr auto& is_all_1 = is_all<true>;
inline constexpr auto& is_any_0 = is_any<false>;
inline constexpr auto& is_any_1 = is_any<true>;
inline constexpr auto& first_of_0 = first_bit<false>;
inline constexpr auto& first_of_1 = first_bit<true>;
inline constexpr auto& last_of_0 = last_bit<false>;
inline constexpr auto& last_of_1 = last_bit<true>;
inline constexpr auto& count_of_0 = count_bits<false>;
inline u32 count_of_1(const char* bytes, const u8& s, const u8& e) {
    return count_bits<true>(bytes, s, e);
}

}  // namespace vor::algorithm::str
