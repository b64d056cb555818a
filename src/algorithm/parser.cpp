#include "algorithm/parser.h"

#include <algorithm>
#include <cstring>

#include "algorithm/code_point.h"
#include "algorithm/parser_items.h"

namespace vor::algorithm::cfg_parser {

thread_local constinit err_info eval_err;
std::atomic<u64> err_info::max_loop_times{~u64{0}};

void syntax_tree::grow() {
    const u64 larger = room ? room * 2 : 128;
    std::unique_ptr<ast_v2[]> fresh(new ast_v2[larger]);
    if (used) std::memcpy(fresh.get(), nodes.get(), used * sizeof(ast_v2));
    nodes = std::move(fresh);
    room = larger;
}

namespace {

// Keeps the stack of a parse below a megabyte, and bounds that of recursive walks over the tree.
constexpr u32 max_depth = 4000;

class parse {
public:
    parse(const char* text, const char* end, syntax_tree& tree)
        : end(end), far(text), tree(tree), limit(err_info::max_loop_times) {}

    // Collects the items that fail to match at a position. A rule that the caller knows replaces
    // the items within it.
    using knows = bool (*)(u16 type);
    void watch(const char* at, knows rule, std::vector<const item*>& out) {
        watched = at;
        called = rule;
        failed = &out;
    }

    // End of the match, or null. A failure leaves nodes behind: to go on after one, cut them.
    [[gnu::always_inline]] const char* match(const item& i, const char* at) {
        if (!i.nullable && !begins(i, at)) return fail(at, i);
        return run(i, at);
    }

    i16 code() const {
        if (steps <= limit) return err_info::none;
        return deep ? err_info::too_deep : err_info::too_many_steps;
    }
    const char* farthest() const { return far; }
    u64 step_count() const { return steps; }

private:
    bool begins(const item& i, const char* at) const { return at != end && i.first.has(*at); }
    const char* fail(const char* at) {
        if (at > far) far = at;
        return nullptr;
    }
    const char* fail(const char* at, const item& i) {
        if (at == watched) [[unlikely]]
            note(i);
        return fail(at);
    }
    // Out of line, so that match stays small enough to be inlined.
    [[gnu::noinline, gnu::cold]] void note(const item& i) { failed->push_back(&i); }

    const char* run(const item& i, const char* at);

    // One for each kind of item. Not inlined: run needs no stack then, and each of these little.
    [[gnu::noinline]] const char* text(const item& i, const char* at);
    [[gnu::noinline]] const char* character(const item& i, const char* at);
    [[gnu::noinline]] const char* outside(const item& i, const char* at);
    [[gnu::noinline]] const char* except(const item& i, const char* at);
    [[gnu::noinline]] const char* absent(const item& i, const char* at);
    [[gnu::noinline]] const char* sequence(const item& i, const char* at);
    [[gnu::noinline]] const char* choice(const item& i, const char* at);
    [[gnu::noinline]] const char* repeat(const item& i, const char* at);
    [[gnu::noinline]] const char* blanks(const item& i, const char* at);
    [[gnu::noinline]] const char* rule(const item& i, const char* at);
    [[gnu::noinline]] const char* levels(const chain& c, const char* at);

    bool goes_on(const item& round, const char* at);
    const char* past_blanks(const item& blanks, const char* at);

    // Every step is past the limit from now on: nothing matches any more, so the parse ends.
    void give_up() { limit = 0; }

    const char* const end;
    const char* far;
    const char* watched = nullptr;
    knows called = nullptr;
    std::vector<const item*>* failed = nullptr;
    syntax_tree& tree;
    u64 steps = 0;
    u64 limit;
    u32 depth = 0;
    bool deep = false;

    // What the last look ahead matched. Every operator level and option after a name asks for it.
    struct {
        const item* rule = nullptr;
        const char* at = nullptr;
        const char* end = nullptr;
        bool leaf = false;
    } seen;
};

const char* parse::run(const item& i, const char* at) {
    if (++steps > limit) return nullptr;
    switch (i.what) {
        case item::text:
            return text(i, at);
        case item::character:
            return character(i, at);
        case item::except:
            return except(i, at);
        case item::absent:
            return absent(i, at);
        case item::sequence:
            return sequence(i, at);
        case item::choice:
            return choice(i, at);
        case item::repeat:
            return repeat(i, at);
        case item::rule:
            if (i.blank) return blanks(i, at);
            return i.levels ? levels(*i.levels, at) : rule(i, at);
        case item::outside:
            return outside(i, at);
    }
    return nullptr;
}

const char* parse::text(const item& i, const char* at) {
    if (u64(end - at) < i.count || std::memcmp(at, i.bytes, i.count) != 0) return fail(at, i);
    if (i.count) tree.add(ast_str, at, at + i.count);
    return at + i.count;
}

const char* parse::outside(const item& i, const char* at) {
    const char* next = i.match(at, end);
    if (!next) return fail(at, i);
    tree.add(i.type, at, next);
    return next;
}

const char* parse::except(const item& i, const char* at) {
    const u64 mark = tree.count();
    const bool matches = match(*i.items, at) != nullptr;
    tree.cut(mark);
    if (matches) return fail(at);
    const char* next = at + code_at(at, end).width;
    if (!i.quiet) tree.add(ast_str, at, next);
    return next;
}

const char* parse::absent(const item& i, const char* at) {
    const u64 mark = tree.count();
    const bool matches = match(*i.items, at) != nullptr;
    tree.cut(mark);
    return matches ? fail(at) : at;
}

const char* parse::sequence(const item& i, const char* at) {
    for (const item *part = i.items, *last = part + i.count; at && part != last; ++part) {
        at = match(*part, at);
    }
    return at;
}

const char* parse::choice(const item& i, const char* at) {
    const u64 mark = tree.count();
    for (const item *part = i.items, *last = part + i.count; part != last; ++part) {
        if (const char* next = match(*part, at)) return next;
        tree.cut(mark);
    }
    return nullptr;
}

const char* parse::character(const item& i, const char* at) {
    const char* next = at;
    do {
        if (!begins(i, next)) break;
        if (u8(*next) < 0x80) {
            ++next;
            continue;
        }
        const code_point c = code_at(next, end);
        const bool inside = std::any_of(i.ranges, i.ranges + i.count, [c](const code_range& r) {
            return c.code >= r.low && c.code <= r.high;
        });
        if (!inside) break;
        next += c.width;
    } while (i.run);

    if (next == at) return fail(at, i);
    if (!i.quiet) tree.add(ast_str, at, next);
    return next;
}

const char* parse::repeat(const item& i, const char* at) {
    const item& round = *i.items;
    for (u64 n = 0; n < i.max || i.max == item::no_limit; ++n) {
        const u64 mark = tree.count();
        const char* next = !i.ahead || goes_on(round, at) ? match(round, at) : nullptr;
        if (!next) {
            tree.cut(mark);
            return n >= i.min && steps <= limit ? at : nullptr;
        }
        if (next == at) return at;  // otherwise it would match nothing for ever
        at = next;
    }
    return at;
}

// Whether the item after the blanks of a round can begin where the blanks at `at` end.
bool parse::goes_on(const item& round, const char* at) {
    const char* behind = past_blanks(round.items[0], at);
    if (!behind || begins(round.items[1], behind)) return behind;
    fail(behind, round.items[1]);
    return false;
}

const char* parse::blanks(const item& i, const char* at) {
    const char* next = at;
    if (seen.at == at && seen.leaf && seen.rule == i.items) {
        next = seen.end;
    } else {
        if (i.spaces)
            while (begins(*i.spaces, next) && u8(*next) < 0x80) ++next;
        if (!i.spaces || begins(*i.items, next)) return rule(i, at);
        fail(next);
    }
    tree.add(i.type, at, next);
    return next;
}

const char* parse::rule(const item& i, const char* at) {
    if (++depth > max_depth) {
        deep = true;
        give_up();
    }
    const u64 node = tree.add(i.type, at, at);
    const u64 known = at == watched ? failed->size() : 0;
    const char* next = match(*i.items, at);
    --depth;
    if (!next) {
        if (at == watched && called(i.type)) {
            failed->resize(known);
            failed->push_back(&i);
        }
        return nullptr;
    }
    if (i.quiet) tree.cut(node + 1);
    tree.close(node, next);
    return next;
}

const char* parse::levels(const chain& c, const char* at) {
    const u32 count = u32(c.levels.size());
    const u64 node = tree.count();
    for (const auto& level : c.levels) tree.add(level.type, at, at);

    depth += count;
    const char* next = match(*c.operand, at);
    if (next) {
        const char* sign = past_blanks(*c.blanks, next);
        const bool no_operator = sign && (sign == end || !c.operators.has(*sign));
        if (no_operator) fail(sign);
        if (no_operator && sign == watched && !called(c.levels[0].type)) {
            for (const auto& level : c.levels) failed->push_back(&level.tail->items->items[1]);
        }
        for (u32 n = count; next && n-- > 0;) {
            if (!no_operator) next = match(*c.levels[n].tail, next);
            if (next) tree.close(node + n, next);
        }
    }
    depth -= count;
    return next;
}

const char* parse::past_blanks(const item& blanks, const char* at) {
    if (seen.at == at && seen.rule == blanks.items) return seen.end;
    const u64 mark = tree.count();
    const char* next = match(blanks, at);
    seen = {blanks.items, at, next, tree.count() == mark + 1};
    tree.cut(mark);
    return next;
}

// What an item can begin with.
void add_beginnings(const item& i, bool (*called)(u16 type), std::vector<expectation>& out) {
    const auto add = [&](const expectation& e) {
        if (std::find(out.begin(), out.end(), e) == out.end()) out.push_back(e);
    };
    switch (i.what) {
        case item::text:
            if (i.count) add({ast_str, {i.bytes, i.count}});
            return;
        case item::rule:
        case item::outside:
            if (called(i.type)) return add({i.type, {}});
            if (i.what == item::rule) add_beginnings(*i.items, called, out);
            return;
        case item::sequence:
            for (u32 n = 0; n < i.count; ++n) {
                add_beginnings(i.items[n], called, out);
                if (!i.items[n].nullable) return;
            }
            return;
        case item::choice:
            for (u32 n = 0; n < i.count; ++n) add_beginnings(i.items[n], called, out);
            return;
        case item::repeat:
            return add_beginnings(*i.items, called, out);
        default:
            return;
    }
}

}  // namespace

std::vector<expectation> expected_at(const cst& grammar, const char* text, u64 length,
                                     const char* place, bool (*called)(u16 type)) {
    syntax_tree tree;
    std::vector<const item*> failed;
    parse p(text, text + length, tree);
    p.watch(place, called, failed);
    p.match(grammar.items->rules[0].what, text);
    std::vector<expectation> out;
    for (const item* i : failed) add_beginnings(*i, called, out);
    return out;
}

const ast_v2* eval(const cst& grammar, const char* text, u64 length, syntax_tree& tree) {
    tree.cut(0);
    eval_err = {err_info::none, 0, text};
    const char* from = text ? text : "";  // null would mean a failed match
    parse p(from, from + length, tree);
    const char* end = p.match(grammar.items->rules[0].what, from);

    if (length) set_eval_err(p.farthest());
    eval_err.steps = p.step_count();
    eval_err.code = p.code();
    if (eval_err.code == err_info::none && !end) eval_err.code = err_info::no_match;
    return eval_err.code == err_info::none ? tree.root() : nullptr;
}

}  // namespace vor::algorithm::cfg_parser
