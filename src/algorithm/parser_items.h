// Internals of a compiled grammar: parser_psg.cpp reads it, parser_link.cpp links its rules,
// parser.cpp runs it.

#pragma once

#include <deque>
#include <string>
#include <vector>

#include "algorithm/parser.h"

namespace vor::algorithm::cfg_parser {

struct byte_set {
    u64 bits[4] = {};

    bool has(char c) const { return bits[u8(c) >> 6] >> (u8(c) & 63) & 1; }
    void add(u32 byte) { bits[byte >> 6] |= u64{1} << (byte & 63); }
    // Returns whether that added anything.
    bool merge(const byte_set& other) {
        u64 fresh = 0;
        for (int i = 0; i < 4; ++i) {
            fresh |= other.bits[i] & ~bits[i];
            bits[i] |= other.bits[i];
        }
        return fresh != 0;
    }
};

struct code_range {
    u32 low;
    u32 high;
};

struct chain;

struct alignas(64) item {
    enum kind : u8 { text, character, except, absent, sequence, choice, repeat, rule, outside };
    static constexpr u16 no_limit = 0xffff;

    kind what = text;
    bool nullable = false;  // can match the empty text and so, except for absent, never fails
    bool quiet = false;     // character: no node; rule: no nodes below its own
    bool run = false;       // character: match as many as follow
    bool ahead = false;     // repeat: a round begins with blanks, check what follows them
    bool blank = false;     // rule: reuses the match of the last look ahead
    u16 type = 0;           // rule, outside: node type
    u16 min = 0;            // repeat
    u16 max = no_limit;
    u32 count = 0;  // bytes of the text, ranges, or items
    union {
        const char* bytes = nullptr;
        const code_range* ranges;  // character: used above ASCII; first decides the rest
        item* items;               // rule: its body
        const char* (*match)(const char* at, const char* end);
    };
    union {
        const chain* levels = nullptr;  // rule: set if a chain begins with it
        const item* spaces;             // blank: the characters that it mostly consists of
    };
    byte_set first;  // bytes that a match can begin with
};
static_assert(sizeof(item) == 64);

// Rules of the form  next, {blanks, operator, ...}  that lead into each other, from the loosest
// operator down to the operand. Most expressions contain none of the operators: one look ahead then
// closes all the levels. That parses a select by a key in 0.7 us, not 1.2.
struct chain {
    struct level {
        u16 type;
        const item* tail;
    };
    std::vector<level> levels;
    const item* operand = nullptr;
    const item* blanks = nullptr;
    byte_set operators;
};

struct cst::body {
    struct named {
        std::string_view name;
        item what;
    };

    std::string text;  // names and texts point into it
    std::vector<named> rules;
    std::deque<std::vector<item>> lists;  // children before their parents
    std::deque<std::vector<code_range>> ranges;
    std::deque<chain> chains;
};

// One character out of the ranges, which out keeps; for ASCII, first alone decides.
item one_of(std::vector<code_range> set, cst::body& out);

}  // namespace vor::algorithm::cfg_parser
