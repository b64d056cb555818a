// The pattern's syntax tree becomes an automaton with choices (Thompson's construction); matching
// makes deterministic states out of it when a subject first needs them, and keeps them for the next
// subject.

#include "algorithm/regex.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <unordered_map>
#include <vector>

#include "algorithm/code_point.h"
#include "algorithm/parser.h"
#include "algorithm/str.h"

namespace vor::algorithm {

namespace {

using adt::string::xstring;
using adt::string::xstring_view;
using cfg_parser::ast_v2;

constexpr char regex_psg[] = R"psg(
syntax = pattern;
pattern = branch, {'|', branch};
branch = {start | finish | term};
start = '^';
finish = '$';
term = (group | any | kind | escape | set | plain), [times, ['?']];
group = '(', ['?:'], pattern, ')';
any = '.';
kind = '\', `DSWdsw`;
escape = '\', (`fnrtv` | 'x', 2{hex}2 | 'u', 4{hex}4 | 'U', 8{hex}8 | !alphanumeric);
set = '[', [negation], [dash], {range | kind | escape | member}, [dash], ']';
negation = '^';
dash = '-';
range = (escape | member), '-', (escape | member);
member = !`-[\]`;
plain = !`$()*+.?[\^{|`;
times = `*+?` | '{', number, [',', [number]], '}';
number = <'0'~'9'>;
hex = '0'~'9' | 'A'~'F' | 'a'~'f';
alphanumeric = '0'~'9' | 'A'~'Z' | 'a'~'z';
)psg";

// Node types, in the order of the rules.
enum : u16 {
    n_syntax = cfg_parser::ast_cnt,
    n_pattern,
    n_branch,
    n_start,
    n_finish,
    n_term,
    n_group,
    n_any,
    n_kind,
    n_escape,
    n_set,
    n_negation,
    n_dash,
    n_range,
    n_member,
    n_plain,
    n_times,
    n_number,
};

const cfg_parser::cst& grammar() {
    static const auto compiled = cfg_parser::compile(regex_psg);
    return *compiled;
}

constexpr u32 last_code = 0x10ffff;

struct range {
    u32 low;
    u32 high;
};
using ranges = std::vector<range>;

ranges opposite(ranges set) {
    std::sort(set.begin(), set.end(), [](range a, range b) { return a.low < b.low; });
    ranges rest;
    u32 from = 0;
    for (const range& r : set) {
        if (r.low > from) rest.push_back({from, r.low - 1});
        from = std::max(from, r.high + 1);
    }
    if (from <= last_code) rest.push_back({from, last_code});
    return rest;
}

ranges kind_of(char letter) {
    const ranges digit = {{'0', '9'}};
    const ranges word = {{'0', '9'}, {'A', 'Z'}, {'_', '_'}, {'a', 'z'}};
    const ranges blank = {{'\t', '\r'}, {' ', ' '}};
    const char lower = char(letter | 0x20);
    const ranges& set = lower == 'd' ? digit : lower == 'w' ? word : blank;
    return letter == lower ? set : opposite(set);
}

// The character that an escape, a member of a set or a plain character stands for.
u32 code_of(const ast_v2* node) {
    const char* at = node->start;
    if (node->type != n_escape) return code_at(at, node->end()).code;
    switch (*++at) {
        case 'f':
            return '\f';
        case 'n':
            return '\n';
        case 'r':
            return '\r';
        case 't':
            return '\t';
        case 'v':
            return '\v';
        case 'x':
        case 'u':
        case 'U':
            return str::hex_code(at + 1, u32(node->end() - at - 1));
    }
    return code_at(at, node->end()).code;
}

constexpr u32 max_states = 5000;
constexpr u32 no_state = ~u32{0};

// State of the automaton with choices.
struct state {
    enum kind : u8 { character, choice, start, finish, accept };

    kind what;
    u32 next;
    u32 other;  // choice: the second way; character: its set
};

// Builds from the back: every part is told the state that follows it.
class builder {
public:
    std::vector<state> states;
    std::vector<ranges> sets;
    bool valid = true;

    explicit builder(const ast_v2* root)
        : root(root), set_of(root->size / sizeof(ast_v2), no_state) {}

    u32 pattern(const ast_v2* node, u32 next) {
        u32 entry = no_state;
        for (auto* c = node->first(); c != node->next(); c = c->next()) {
            if (c->type != n_branch) continue;
            const u32 way = branch(c, next);
            entry = entry == no_state ? way : add({state::choice, entry, way});
        }
        return entry;
    }

    u32 add(const state& s) {
        if (states.size() >= max_states) valid = false;
        if (!valid) return 0;
        states.push_back(s);
        return u32(states.size() - 1);
    }

private:
    u32 branch(const ast_v2* node, u32 next) {
        std::vector<const ast_v2*> parts;
        for (auto* c = node->first(); c != node->next(); c = c->next()) parts.push_back(c);
        for (; valid && !parts.empty(); parts.pop_back()) {
            const ast_v2* part = parts.back();
            next = part->type == n_start    ? add({state::start, next, 0})
                   : part->type == n_finish ? add({state::finish, next, 0})
                                            : term(part, next);
        }
        return next;
    }

    u32 term(const ast_v2* node, u32 next) {
        const ast_v2* one = node->first();
        u32 least = 1, most = 1;
        if (one->next() != node->next()) times(one->next(), least, most);

        u32 entry = next;
        if (most == no_state) {
            const u32 again = add({state::choice, next, next});
            const u32 round = atom(one, again);
            if (valid) states[again].next = round;
            entry = least ? round : again;
            least -= least > 0;
        }
        for (u32 n = least; valid && most != no_state && n < most; ++n) {
            entry = add({state::choice, atom(one, entry), next});
        }
        for (u32 n = 0; valid && n < least; ++n) entry = copy(one, entry);
        return entry;
    }

    // Costs at least one state, so that a huge number of empty copies ends too.
    u32 copy(const ast_v2* one, u32 next) {
        const u64 before = states.size();
        const u32 entry = atom(one, next);
        return states.size() == before ? add({state::choice, entry, entry}) : entry;
    }

    void times(const ast_v2* node, u32& least, u32& most) {
        const char sign = *node->start;
        least = sign == '+';
        most = sign == '?' ? 1 : no_state;
        if (sign != '{') return;
        const ast_v2* first = node->first()->next();
        const ast_v2* comma = first->next();
        const ast_v2* second = comma->next();
        least = number(first);
        if (*comma->start == '}') most = least;
        if (second != node->next() && second->type == n_number) most = number(second);
        if (most < least) valid = false;
    }

    u32 number(const ast_v2* node) {
        u32 value = 0;
        const auto read = std::from_chars(node->start, node->end(), value);
        if (read.ec != std::errc() || value > max_states) valid = false;
        return value;
    }

    u32 atom(const ast_v2* node, u32 next) {
        if (node->type != n_group) return add({state::character, next, set_at(node)});
        const ast_v2* inside = node->first();
        while (inside->type != n_pattern) inside = inside->next();
        return pattern(inside, next);
    }

    // Copies of a repeated atom share its set.
    u32 set_at(const ast_v2* node) {
        u32& index = set_of[u64(node - root)];
        if (index != no_state) return index;
        ranges set;
        add_to(set, node);
        if (set.empty()) valid = false;
        sets.push_back(std::move(set));
        return index = u32(sets.size() - 1);
    }

    void add_to(ranges& set, const ast_v2* node) {
        switch (node->type) {
            case n_any:
                set.push_back({0, last_code});
                break;
            case n_kind: {
                const ranges all = kind_of(node->start[1]);
                set.insert(set.end(), all.begin(), all.end());
                break;
            }
            case n_range:
                add_range(set, code_of(node->first()), code_of(node->first()->next()->next()));
                break;
            case n_set:
                for (auto* c = node->first(); c != node->next(); c = c->next()) {
                    if (c->type != cfg_parser::ast_str && c->type != n_negation) add_to(set, c);
                }
                if (set.empty()) valid = false;
                if (node->first()->next()->type == n_negation) set = opposite(std::move(set));
                break;
            default:
                add_range(set, code_of(node), code_of(node));
        }
    }
    void add_range(ranges& set, u32 low, u32 high) {
        if (low > high || high > last_code) valid = false;
        set.push_back({low, high});
    }

    const ast_v2* root;
    std::vector<u32> set_of;
};

}  // namespace

struct reg_v1::machine {
    explicit machine(const xstring_view& pattern) : pattern(pattern) { compile(); }

    bool match(const xstring_view& subject);

    const xstring pattern;

private:
    // Deterministic states are sets of states of the automaton: those that wait for a character or
    // for the end. Their row in table gives the state behind each class of characters.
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
    std::vector<ranges> sets;  // in classes
    std::vector<u32> bounds;   // first character of each class
    u32 ascii[128];

    u32 kept_limit = 0;
    std::vector<i32> table;
    std::vector<char> accepts;
    std::vector<std::u16string> members;
    std::unordered_map<std::u16string, i32> known;
    i32 start = unknown;

    std::vector<u64> seen;  // the round in which follow met a state
    u64 round = 0;
    std::vector<u32> open;
};

void reg_v1::machine::compile() {
    cfg_parser::syntax_tree tree;
    const ast_v2* root = cfg_parser::eval(grammar(), pattern.data, pattern.length, tree);
    if (!root || root->length != pattern.length) return;

    builder b(root);
    const u32 accept = b.add({state::accept, 0, 0});
    entry = b.pattern(root, accept);
    valid = b.valid;
    if (!valid) return;
    states = std::move(b.states);
    number_classes(b.sets);
    seen.assign(states.size(), 0);
    kept_limit = std::clamp(most_cells / u32(bounds.size()), 16u, most_kept);
}

// Cuts all characters into the classes that no set tells apart.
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

// Adds the waiting states that can be reached without a character. At the end of the subject that
// is the accepting one alone.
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
    if (members.size() >= before) table[cell] = to;  // else all were dropped, from as well
    return to;
}

// The number of the state with these members. The start is kept apart: "^" still holds there.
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
