// Builds the automaton from a pattern's syntax tree.

#include <algorithm>
#include <charconv>

#include "algorithm/code_point.h"
#include "algorithm/parser.h"
#include "algorithm/regex_states.h"
#include "algorithm/str.h"

namespace vor::algorithm::regex {

namespace {

using cfg_parser::ast_v2;
using cfg_parser::children;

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

// Builds back to front: every part is given the state that follows it.
class builder {
public:
    bool valid = true;

    builder(const ast_v2* root, automaton& out)
        : states(out.states),
          sets(out.sets),
          root(root),
          set_of(root->size / sizeof(ast_v2), no_state) {}

    u32 pattern(const ast_v2* node, u32 next) {
        u32 entry = no_state;
        for (const ast_v2& part : children(*node)) {
            if (part.type != n_branch) continue;
            const u32 way = branch(&part, next);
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
        for (const ast_v2& part : children(*node)) parts.push_back(&part);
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

    // Adds at least one state, so that even a huge number of empty copies reaches the limit.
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
        return pattern(child(*node, n_pattern), next);
    }

    // Copies of a repeated atom share its set.
    u32 set_at(const ast_v2* node) {
        u32& index = set_of[u64(node - root)];
        if (index != no_state) return index;
        ranges set;
        add_to(set, node);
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
                for (const ast_v2& part : children(*node)) {
                    if (part.type != cfg_parser::ast_str && part.type != n_negation)
                        add_to(set, &part);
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

    std::vector<state>& states;
    std::vector<ranges>& sets;
    const ast_v2* root;
    std::vector<u32> set_of;  // by node
};

}  // namespace

bool build(const adt::string::xstring_view& pattern, automaton& out) {
    cfg_parser::syntax_tree tree;
    const ast_v2* root = cfg_parser::eval(grammar(), pattern.data, pattern.length, tree);
    if (!root || root->length != pattern.length) return false;
    builder b(root, out);
    const u32 accept = b.add({state::accept, 0, 0});
    out.entry = b.pattern(root, accept);
    return b.valid;
}

}  // namespace vor::algorithm::regex
