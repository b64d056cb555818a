// Finds repetitions in a text: the first half of compressing it.

#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "adt/types.h"
#include "pk/deflate_tables.h"

namespace vor::pk {

inline constexpr u32 piece_length = 524288;  // bytes of input handled at a time
inline constexpr u32 least_copy = 3, longest_copy = 258;

// A literal byte, or a copy of earlier text.
struct minfo {
    u16 distance;  // 0: a literal
    u16 length;    // of the copy, or the literal
};

// The text before a piece stays in front of it, so any two places compare as plain memory. Places
// are chained by a hash of their first three bytes and counted from the start of the input; if the
// count wraps around, only some copies are missed.
class dict_buffer_v3 {
public:
    dict_buffer_v3() : text(new char[window_length + piece_length + 1]) {}

    // Room for the next piece, after the text that copies may still reach.
    char* next_piece() {
        const u32 kept = std::min(end, window_length), gone = end - kept;
        std::memmove(&text[0], &text[gone], kept);
        first += gone;
        end = kept;
        return &text[end];
    }

    // Turns the piece into records.
    void records(u32 length, std::vector<minfo>& out) {
        u32 at = end;
        end += length;
        out.clear();
        while (at < end) {
            const minfo found = longest(at);
            out.push_back(found);
            for (const u32 stop = at + (found.distance ? found.length : 1); at < stop; ++at)
                remember(at);
        }
    }

private:
    static constexpr u32 most_tries = 32;

    // Hashes three bytes, read as four: assembling three costs more than all the rest.
    u32 hash(u32 at) const {
        u32 bytes;
        std::memcpy(&bytes, &text[at], sizeof bytes);
        return (bytes << 8) * 0x9E3779B1 >> 17;
    }

    void remember(u32 at) {
        if (at + least_copy > end) return;
        const u32 place = first + at;
        before[place % window_length] = std::exchange(newest[hash(at)], place);
    }

    minfo longest(u32 at) const {
        const minfo literal{0, static_cast<u8>(text[at])};
        const u32 most = std::min(longest_copy, end - at);
        if (most < least_copy) return literal;
        u32 best = least_copy - 1, distance = 0, reached = 0;
        u32 place = newest[hash(at)];
        for (u32 tries = most_tries; tries; --tries) {
            const u32 back = first + at - place;
            // Beyond the window, or a newer place has overwritten the slot.
            if (back > std::min(at, window_length) || back <= reached) break;
            reached = back;
            const u32 length = common(at - back, at, most, best);
            if (length > best) {
                best = length;
                distance = back;
                if (best == most) break;
            }
            place = before[place % window_length];
        }
        return distance ? minfo{static_cast<u16>(distance), static_cast<u16>(best)} : literal;
    }

    // Length of the match between two places; 0 if it can't beat the best.
    u32 common(u32 a, u32 b, u32 most, u32 best) const {
        if (text[a + best] != text[b + best]) return 0;
        u32 n = 0;
        for (; n + 8 <= most; n += 8) {
            u64 x, y;
            std::memcpy(&x, &text[a + n], 8);
            std::memcpy(&y, &text[b + n], 8);
            if (x != y) return n + static_cast<u32>(std::countr_zero(x ^ y)) / 8;
        }
        while (n < most && text[a + n] == text[b + n]) ++n;
        return n;
    }

    std::unique_ptr<char[]> text;
    u32 end = 0;                     // of what text holds
    u32 first = 2 * window_length;   // place of text[0]; far from 0, which ends a chain
    u32 newest[32768] = {};          // by hash
    u32 before[window_length] = {};  // the previous place with the same hash, by place
};

}  // namespace vor::pk
