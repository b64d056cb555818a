// A regular expression as a nondeterministic automaton (Thompson's construction): regex_pattern.cpp
// builds it, regex.cpp runs it.

#pragma once

#include <vector>

#include "adt/xstring.h"

namespace vor::algorithm::regex {

constexpr u32 last_code = 0x10ffff;

// Characters by their codes, both ends included.
struct range {
    u32 low;
    u32 high;
};
using ranges = std::vector<range>;

struct state {
    enum kind : u8 { character, choice, start, finish, accept };

    kind what;
    u32 next;
    u32 other;  // choice: the second branch; character: index of its set
};

struct automaton {
    std::vector<state> states;
    std::vector<ranges> sets;
    u32 entry = 0;
};

// False for an invalid pattern.
bool build(const adt::string::xstring_view& pattern, automaton& out);

}  // namespace vor::algorithm::regex
