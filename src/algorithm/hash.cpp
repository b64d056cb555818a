// The digest draws its randomness from Mersenne Twisters that are reseeded for every draw. Only the
// first outputs of each are used, and they depend on a few words of its state. Computing only those
// words takes 0.07 ms for a password, not 2.

#include "algorithm/hash.h"

#include <array>
#include <cstring>

namespace vor::algorithm {

namespace {

using adt::string::xstring;

constexpr u64 block_bytes = 64;
constexpr u32 words = 16;  // in a block

// First two outputs of an MT19937 for each seed, a sign-extended byte.
constexpr auto padding_draws = [] {
    constexpr u32 middle = 397;
    const auto output = [](u32 x, u32 next, u32 far) {
        const u32 mixed = (x & 0x80000000) | (next & 0x7fffffff);
        u32 y = far ^ mixed >> 1 ^ (mixed & 1 ? 0x9908b0df : 0);
        y ^= y >> 11;
        y ^= y << 7 & 0x9d2c5680;
        y ^= y << 15 & 0xefc60000;
        return y ^ y >> 18;
    };
    std::array<std::array<u32, 2>, 256> draws{};
    for (u32 byte = 0; byte < 256; ++byte) {
        u32 x[middle + 2] = {static_cast<u32>(static_cast<i8>(byte))};
        for (u32 i = 1; i < middle + 2; ++i) x[i] = 1812433253 * (x[i - 1] ^ x[i - 1] >> 30) + i;
        draws[byte] = {output(x[0], x[1], x[middle]), output(x[1], x[2], x[middle + 1])};
    }
    return draws;
}();

// Replaces each number by the first output of an MT19937-64 seeded with it. All are seeded in
// parallel: within one seeding, each step waits for the one before.
void draw(u64 (&x)[words]) {
    constexpr u32 middle = 156;
    const auto step = [&x](u32 i) {
        for (u64& s : x) s = 6364136223846793005 * (s ^ s >> 62) + i;
    };
    u64 mixed[words];
    for (u32 w = 0; w < words; ++w) mixed[w] = x[w] & 0xffffffff80000000;
    step(1);
    for (u32 w = 0; w < words; ++w) mixed[w] |= x[w] & 0x7fffffff;
    for (u32 i = 2; i <= middle; ++i) step(i);
    for (u32 w = 0; w < words; ++w) {
        u64 y = x[w] ^ mixed[w] >> 1 ^ (mixed[w] & 1 ? 0xb5026f5aa96619e9 : 0);
        y ^= y >> 29 & 0x5555555555555555;
        y ^= y << 17 & 0x71d67fffeda60000;
        y ^= y << 37 & 0xfff7eee000000000;
        x[w] = y ^ y >> 43;
    }
}

// Combines the sixteen words drawn for one word of a block.
u32 round_word(const u32 (&q)[16]) {
    // Each line: three terms that are joined by or, three that are joined by and.
    static constexpr u8 terms[4][6][3] = {
        {{7, 10, 13}, {5, 11, 14}, {6, 9, 15}, {5, 10, 15}, {6, 11, 13}, {7, 9, 14}},
        {{7, 10, 12}, {4, 11, 14}, {6, 8, 15}, {4, 10, 15}, {6, 11, 12}, {7, 8, 14}},
        {{4, 11, 13}, {7, 9, 12}, {5, 8, 15}, {4, 9, 15}, {5, 11, 12}, {7, 8, 13}},
        {{6, 9, 12}, {4, 10, 13}, {5, 8, 14}, {5, 10, 12}, {4, 9, 14}, {6, 8, 13}},
    };
    u32 x[4];
    for (u32 k = 0; k < 4; ++k) {
        const auto term = [&](u32 t) {
            const u8(&of)[3] = terms[k][t];
            return q[of[0]] ^ q[of[1]] ^ q[of[2]];
        };
        x[k] = q[k] ^ (term(0) | term(1) | term(2) | (term(3) & term(4) & term(5)));
    }
    return ((x[0] | x[1]) & x[2]) | x[3];
}

// Digests one block into 16 bytes. chain carries one word from block to block, 0 at first.
void digest_block(const char* block, u32& chain, char* out) {
    u32 in[words];
    std::memcpy(in, block, sizeof in);
    u64 x[words];
    for (u32 w = 0; w < words; ++w) x[w] = in[w] ^ chain;

    u32 drawn[words][16];
    for (u32 d = 0; d < 8; ++d) {
        draw(x);
        for (u32 w = 0; w < words; ++w) std::memcpy(&drawn[w][2 * d], &x[w], 8);
    }

    // State word j is the XOR of round word j and all from j + 2 on.
    u32 state[words], round[words + 1] = {}, later = 0;
    for (u32 w = words; w-- > 0;) {
        round[w] = round_word(drawn[w]);
        state[w] = round[w] ^ later;
        later ^= round[w + 1];
    }
    chain = state[0];

    static constexpr u32 order[4] = {1, 1, 3, 2};
    const u32 r = order[state[0] >> 30];
    for (u32 k = 0; k < 4; ++k) std::memcpy(out + 4 * k, &state[r ^ k], 4);
}

// Pads the last block with changed bytes of the text. Byte k from its start, which can already be
// padding if the text is short, seeds the draws that pick and change byte k of the padding.
void pad(xstring& text) {
    const u64 n = text.length;
    if (n % block_bytes == 0) return;
    text.resize(n + block_bytes - n % block_bytes);
    for (u64 k = 0; n + k < text.length; ++k) {
        const auto& [place, change] = padding_draws[static_cast<u8>(text.data[k])];
        text.data[n + k] =
            static_cast<char>(text.data[place % n] ^ static_cast<char>(change >> 24));
    }
}

xstring base64(const xstring& text) {
    static constexpr char digits[] =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    xstring out((text.length + 2) / 3 * 4, '=');
    char* at = out.data;
    for (u64 i = 0; i < text.length; i += 3) {
        u32 group = 0;
        for (u64 k = 0; k < 3; ++k) {
            group = group << 8 | (i + k < text.length ? static_cast<u8>(text.data[i + k]) : 0);
        }
        const u64 given = text.length - i < 3 ? text.length - i + 1 : 4;
        for (u64 k = 0; k < given; ++k) *at++ = digits[group >> (18 - 6 * k) & 63];
    }
    return out;
}

}  // namespace

xstring hash(const xstring& text) {
    if (text.length == 0) return {};
    xstring buffer(text);
    do {
        pad(buffer);
        const u64 blocks = buffer.length / block_bytes;
        u32 chain = 0;
        // In place: a digest is a quarter as long as its block and overwrites only what was read.
        for (u64 b = 0; b < blocks; ++b) {
            digest_block(buffer.data + b * block_bytes, chain, buffer.data + b * 16);
        }
        buffer.resize(blocks * 16);
    } while (buffer.length > 16);

    xstring digits(32, '0');
    for (u64 i = 0; i < 16; ++i) {
        const u8 byte = static_cast<u8>(buffer.data[i]);
        digits.data[2 * i] = xstring::uhex_t[byte >> 4];
        digits.data[2 * i + 1] = xstring::uhex_t[byte & 15];
    }
    return digits;
}

}  // namespace vor::algorithm

namespace vor::db {

adt::string::xstring hash_passwd(const adt::string::xstring& password) {
    using algorithm::hash;
    const auto marked = '[' + password + ']';
    const auto salted = hash(marked) + "Wq5#tZe8!Hm2@Ru%" + marked;
    return hash(algorithm::base64(hash(salted + "jo wrf" + hash(salted))));
}

}  // namespace vor::db
