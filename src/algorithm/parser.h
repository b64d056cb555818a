// Grammar engine: compiles a grammar written in psg notation and parses text into syntax trees.
//
//   name = a, b | c;      a rule: a then b, or c. The first alternative that matches is final;
//                         an empty one matches the empty text
//   (a)  [a]  {a}  <a>    a group; a or nothing; a any number of times; at least once
//   4{a}4                 exactly 4 times
//   'ab'  "ab"            these bytes; there are no escapes
//   `+-*`                 one character of the set
//   'a'~'z'  0x80~0xff    one character whose code lies in the range
//   !a  .                 one character at which a does not match; any character
//   -a                    the empty text, if a does not match here
//   // ...                a comment up to the end of the line
//
// Repetitions are greedy and never backtrack. Nothing is skipped implicitly: blanks need rules.
// Text is UTF-8; an invalid byte counts as a character whose code is the byte.
//
// Reading a tree: a rule that matched makes a node of type rule index + ast_cnt, even for empty
// text, and a text or a single character makes a leaf of type ast_str. Groups, options and
// repetitions make no node of their own, nor do the characters of a repeated set or range: a rule
// that is {digit} makes a leaf.
//
//   for (const ast_v2& part : children(node)) ...

#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "adt/map.h"
#include "adt/set.h"
#include "adt/vector.h"
#include "adt/xstring.h"

namespace vor::algorithm::cfg_parser {

inline constexpr u16 ast_str = 1;  // node type of a literal
inline constexpr u16 ast_cnt = 2;  // node type of the first rule

// The outcome of a compilation or, in eval_err, of this thread's last parse. pos is the farthest
// position at which something failed to match: the place to report when there is no tree.
struct err_info {
    enum : i16 { none, no_match, too_many_steps, too_deep, bad_grammar };

    i16 code = none;
    u64 steps = 0;
    const char* pos = nullptr;

    static std::atomic<u64> max_loop_times;  // a parse that needs more steps gives no tree
};
extern thread_local constinit err_info eval_err;

struct ast_offset;

// Nodes are in one array, parents right before their first child, and point into the parsed text.
struct ast_v2 {
    const char* start;
    u64 length : 48;
    u64 type : 16;
    u64 size;  // bytes of this node and all below it

    const ast_v2* first() const { return this + 1; }  // equals next() when there are no children
    const ast_v2* next() const {
        return reinterpret_cast<const ast_v2*>(reinterpret_cast<const char*>(this) + size);
    }
    bool leaf() const { return first() == next(); }
    bool single() const { return !leaf() && first()->next() == next(); }  // exactly one child
    const char* end() const { return start + length; }
    adt::string::xstring_view text() const { return {start, length}; }

    // --- for embedding programs (algorithm/tools/parser_tree.h) ---
    void cout(u64 indent, const adt::map<u16, adt::string::xstring>* names) const;
    static void tokenize_util(const ast_v2* tree, adt::vector<const ast_v2*>& out,
                              const adt::set<u16>& types);
    static i64 bsearch_idx(const ast_v2* const* nodes, i64 low, i64 high, const char* text,
                           u64 offset);
    static u16 type_of_idx(const ast_v2* node, u64 offset, const char* text,
                           const adt::set<u16>& types, adt::vector<const ast_v2*>& path);
    adt::vector<ast_offset> as_offset_tree(const char* base, u64 parent) const;
};

struct children {
    struct iterator {
        const ast_v2* at;
        const ast_v2& operator*() const { return *at; }
        iterator& operator++() {
            at = at->next();
            return *this;
        }
        bool operator!=(const iterator& other) const { return at != other.at; }
    };

    explicit children(const ast_v2& parent) : parent(parent) {}
    iterator begin() const { return {parent.first()}; }
    iterator end() const { return {parent.next()}; }

    const ast_v2& parent;
};

// The first child of a type; null when there is none.
inline const ast_v2* child(const ast_v2& parent, u16 type) {
    for (const ast_v2& part : children(parent))
        if (part.type == type) return &part;
    return nullptr;
}

// Memory of one tree. Reusable: each parse discards the tree before it.
class syntax_tree {
public:
    // Appends a node without children and returns its index.
    u64 add(u64 type, const char* start, const char* end) {
        if (used == room) grow();
        nodes[used] = {start, u64(end - start), type, sizeof(ast_v2)};
        return used++;
    }
    // Completes a node that matched up to end: everything after it in the array is below it.
    void close(u64 node, const char* end) {
        nodes[node].length = u64(end - nodes[node].start);
        nodes[node].size = (used - node) * sizeof(ast_v2);
    }
    u64 count() const { return used; }
    u64 capacity() const { return room; }
    void cut(u64 count) { used = count; }
    const ast_v2* root() const { return used ? nodes.get() : nullptr; }

private:
    void grow();

    std::unique_ptr<ast_v2[]> nodes;
    u64 used = 0;
    u64 room = 0;
};

// Replaces the body of a rule. match returns the end of the match, which is never empty, or null
// after set_eval_err; the rule's node has no children. Without match the body still applies, and
// only the nodes below the rule are omitted.
struct recogniser {
    u16 rule;  // rule index: node type - ast_cnt
    const char* (*match)(const char* at, const char* end);
    const char* starts;  // bytes a match can begin with; null: any
};

// Compiled grammar. Immutable after rid_ifr, so any number of threads may use it at once.
class cst {
public:
    struct body;

    explicit cst(std::unique_ptr<body> b);
    ~cst();

    u64 rules() const;
    adt::string::xstring_view rule_name(u16 node_type) const;  // empty if the type isn't a rule's

    const std::unique_ptr<body> items;
};

// Reads the grammar text. Null if it is invalid, with the position in err.
std::unique_ptr<cst> parse_psg_syntax(const char* text, u64 length, err_info& err);

// Resolves the names and attaches the recognisers. Exits the program if a name has no rule.
void rid_ifr(cst& grammar, const recogniser* table, u64 count);

// Both steps, for a grammar that is part of the program: exits if it is invalid.
std::unique_ptr<const cst> compile(const char* text, const recogniser* table = nullptr,
                                   u64 count = 0);

// Matches the first rule at the start of the text. The tree may cover only a part of the text:
// compare its length. Null when nothing matches. Sets eval_err in both cases.
//
// The first rule makes no node: its body is a reference to one rule, whose node is the root.
const ast_v2* eval(const cst& grammar, const char* text, u64 length, syntax_tree& tree);

// What the grammar would have accepted at a position that a parse of this text reached: literals as
// they are written, and rules as types without a text. called says which rules the caller can name;
// others are replaced by what they can begin with. Parses the text once more.
struct expectation {
    u16 type;
    adt::string::xstring_view text;
    bool operator==(const expectation&) const = default;
};
std::vector<expectation> expected_at(const cst& grammar, const char* text, u64 length,
                                     const char* place, bool (*called)(u16 type));

// For recognisers: nothing matched at this position.
inline void set_eval_err(const char* at) {
    if (at > eval_err.pos) eval_err.pos = at;
}

}  // namespace vor::algorithm::cfg_parser
