// Matching builds deterministic states from the pattern's automaton when a subject first needs
// them, and keeps them for later subjects.

#include "algorithm/regex.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

#include "algorithm/code_point.h"
#include "algorithm/regex_states.h"

namespace vor::algorithm {

using adt::string::xstring;
using adt::string::xstring_view;
using regex::last_code;
using regex::range;
using regex::ranges;
using regex::state;

struct reg_v1::machine {
    explicit machine(const xstring_view& pattern) : pattern(pattern) { compile(); }

    bool match(const xstring_view& subject);

    const xstring pattern;

private:
    // A deterministic state is a set of the automaton's states that wait for a character or for the
    // end. Its row in table gives the next state for each class of characters.
    static constexpr i32 unknown = -1, dead = -2;
    static constexpr u32 most_kept = 2000;
    static constexpr u32 most_cells = 1 << 20;

    void compile();
    void number_classes(std::vector<ranges>& sets);
    u32 class_of(u32 code) const {
        return u32(std::upper_bound(bounds.begin(), bounds.end(), code) - bounds.begin() - 1);
    }

    i32 first();
    i32 step(i32 from, u32 cls);
    i32 keep(std::u16string set, bool at_start);
    void follow(u32 from, bool at_start, bool at_end, std::u16string& set);

    bool valid = false;
    u32 entry = 0;
    std::vector<state> states;
    std::vector<ranges> sets;  // as ranges of classes
    std::vector<u32> bounds;   // first character of each class
    u32 ascii[128];

    u32 kept_limit = 0;
    std::vector<i32> table;
    std::vector<char> accepts;
    std::vector<std::u16string> members;
    std::unordered_map<std::u16string, i32> known;
    i32 start = unknown;

    std::vector<u64> seen;  // the round in which follow last met a state
    u64 round = 0;
    std::vector<u32> open;
};

void reg_v1::machine::compile() {
    regex::automaton built;
    valid = regex::build(pattern, built);
    if (!valid) return;
    entry = built.entry;
    states = std::move(built.states);
    number_classes(built.sets);
    seen.assign(states.size(), 0);
    kept_limit = std::clamp(most_cells / u32(bounds.size()), 16u, most_kept);
}

// Divides the characters into classes: no set tells two of the same class apart.
void reg_v1::machine::number_classes(std::vector<ranges>& all) {
    bounds = {0};
    for (const ranges& set : all) {
        for (const range& r : set) {
            bounds.push_back(r.low);
            if (r.high < last_code) bounds.push_back(r.high + 1);
        }
    }
    std::sort(bounds.begin(), bounds.end());
    bounds.erase(std::unique(bounds.begin(), bounds.end()), bounds.end());
    for (u32 code = 0; code < 128; ++code) ascii[code] = class_of(code);

    sets = std::move(all);
    for (ranges& set : sets) {
        for (range& r : set) r = {class_of(r.low), class_of(r.high)};
    }
}

// Adds the waiting states that can be reached without consuming a character. At the end of the
// subject, only the accepting state counts.
void reg_v1::machine::follow(u32 from, bool at_start, bool at_end, std::u16string& set) {
    open.push_back(from);
    while (!open.empty()) {
        const u32 n = open.back();
        open.pop_back();
        if (seen[n] == round) continue;
        seen[n] = round;
        const state& s = states[n];
        switch (s.what) {
            case state::choice:
                open.push_back(s.other);
                open.push_back(s.next);
                break;
            case state::start:
                if (at_start) open.push_back(s.next);
                break;
            case state::finish:
                if (at_end) open.push_back(s.next);
                if (!at_end) set.push_back(char16_t(n));
                break;
            case state::character:
                if (!at_end) set.push_back(char16_t(n));
                break;
            case state::accept:
                set.push_back(char16_t(n));
                break;
        }
    }
}

i32 reg_v1::machine::first() {
    std::u16string set;
    ++round;
    follow(entry, true, false, set);
    return start = keep(std::move(set), true);
}

i32 reg_v1::machine::step(i32 from, u32 cls) {
    std::u16string set;
    ++round;
    for (const char16_t n : members[u64(from)]) {
        const state& s = states[n];
        if (s.what != state::character) continue;
        const ranges& wanted = sets[s.other];
        const bool takes = std::any_of(wanted.begin(), wanted.end(), [cls](const range& r) {
            return cls >= r.low && cls <= r.high;
        });
        if (takes) follow(s.next, false, false, set);
    }
    const u64 cell = u64(from) * bounds.size() + cls;
    if (set.empty()) return table[cell] = dead;

    const u64 before = members.size();
    const i32 to = keep(std::move(set), false);
    if (members.size() >= before) table[cell] = to;  // otherwise keep() has dropped that row
    return to;
}

// The number of the state with these members. The start is never shared: "^" holds only there.
i32 reg_v1::machine::keep(std::u16string set, bool at_start) {
    std::sort(set.begin(), set.end());
    if (!at_start) {
        const auto found = known.find(set);
        if (found != known.end()) return found->second;
    }
    if (members.size() >= kept_limit) {
        members.clear();
        accepts.clear();
        table.clear();
        known.clear();
        start = unknown;
    }
    std::u16string ends;
    ++round;
    for (const char16_t n : set) follow(n, at_start, true, ends);

    const i32 number = i32(members.size());
    if (!at_start) known.emplace(set, number);
    members.push_back(std::move(set));
    accepts.push_back(!ends.empty());
    table.resize(table.size() + bounds.size(), unknown);
    return number;
}

bool reg_v1::machine::match(const xstring_view& subject) {
    if (!valid) return false;
    i32 now = start == unknown ? first() : start;
    const char* const end = subject.data + subject.length;
    for (const char* at = subject.data; at != end;) {
        u32 cls;
        if (u8(*at) < 0x80) {
            cls = ascii[u8(*at++)];
        } else {
            const code_point c = code_at(at, end);
            cls = class_of(c.code);
            at += c.width;
        }
        const i32 next = table[u64(now) * bounds.size() + cls];
        now = next == unknown ? step(now, cls) : next;
        if (now == dead) return false;
    }
    return accepts[u64(now)];
}

reg_v1::reg_v1() = default;
reg_v1::~reg_v1() = default;

bool reg_v1::match(const xstring_view& pattern, const xstring_view& subject) {
    if (!last || !(pattern == last->pattern)) last = std::make_unique<machine>(pattern);
    return last->match(subject);
}

}  // namespace vor::algorithm
