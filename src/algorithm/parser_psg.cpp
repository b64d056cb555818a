// From psg text to a compiled grammar: psg_reader builds the items, the linker joins the rules and
// works out from them alone what a parse may skip.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <unordered_map>

#include "algorithm/code_point.h"
#include "algorithm/parser_items.h"
#include "algorithm/str.h"

namespace vor::algorithm::cfg_parser {

namespace {

using str::is_digit;

constexpr u32 last_code = 0x10ffff;

// One character out of the ranges; first tells all about ASCII.
item one_of(std::vector<code_range> set, cst::body& out) {
    item i;
    i.what = item::character;
    bool wide = false;
    for (const code_range& r : set) {
        for (u32 code = r.low; code <= r.high && code < 0x80; ++code) i.first.add(code);
        wide |= r.high >= 0x80;
    }
    for (u32 byte = 0x80; wide && byte < 0x100; ++byte) i.first.add(byte);
    out.ranges.push_back(std::move(set));
    i.ranges = out.ranges.back().data();
    i.count = u32(out.ranges.back().size());
    return i;
}

item group(item::kind what, std::vector<item> parts, cst::body& out) {
    if (parts.size() == 1 && what != item::repeat && what != item::except) return parts[0];
    out.lists.push_back(std::move(parts));
    item i;
    i.what = what;
    i.items = out.lists.back().data();
    i.count = u32(out.lists.back().size());
    return i;
}

class psg_reader {
public:
    explicit psg_reader(cst::body& out)
        : out(out), at(out.text.data()), end(at + out.text.size()), far(at) {}

    bool read() {
        for (skip(); at != end; skip()) {
            std::string_view name;
            item what;
            if (!word(name) || !take('=') || !choice(what) || !take(';')) return false;
            out.rules.push_back({name, what});
        }
        return !out.rules.empty() && out.rules.size() < item::no_limit - ast_cnt;
    }
    u64 fault() const { return u64(far - out.text.data()); }

private:
    static bool letter(char c) { return str::is_alphet(c) || c == '_'; }

    // Blanks and comments.
    void skip() {
        while (at != end) {
            if (*at == ' ' || (*at >= '\t' && *at <= '\r')) {
                ++at;
            } else if (*at == '/' && end - at > 1 && at[1] == '/') {
                at = std::find(at, end, '\n');
            } else {
                break;
            }
        }
        far = std::max(far, at);
    }
    bool next_is(char c) {
        skip();
        return at != end && *at == c;
    }
    bool take(char c) {
        if (!next_is(c)) return false;
        ++at;
        return true;
    }
    bool word(std::string_view& name) {
        skip();
        const char* from = at;
        while (at != end && (letter(*at) || (at != from && is_digit(*at)))) ++at;
        name = {from, u64(at - from)};
        return at != from;
    }
    bool number(int base, u32 most, u32& value) {
        const char* from = at;
        u64 sum = 0;
        while (at != end && (base == 16 ? str::is_hex_digit(*at) : is_digit(*at)) && sum <= most) {
            sum = sum * u64(base) + str::hex_code(at++, 1);
        }
        value = u32(sum);
        return at != from && sum <= most;
    }

    bool choice(item& result) {
        std::vector<item> parts;
        do {
            item part;
            if (!sequence(part)) return false;
            parts.push_back(part);
        } while (take('|'));
        result = group(item::choice, std::move(parts), out);
        return true;
    }

    // An empty one matches the empty text.
    bool sequence(item& result) {
        std::vector<item> parts;
        const bool empty = next_is('|') || next_is(')') || next_is(']') || next_is(';');
        while (!empty) {
            item part;
            if (!unit(part)) return false;
            parts.push_back(part);
            if (!take(',')) break;
        }
        result = group(item::sequence, std::move(parts), out);
        return true;
    }

    bool repeated(char close, u32 min, u32 max, item& result) {
        item inside;
        if (!choice(inside) || !take(close)) return false;
        result = group(item::repeat, {inside}, out);
        result.min = u16(min);
        result.max = u16(max);
        return true;
    }

    bool unit(item& result) {
        skip();
        if (at == end) return false;
        const char c = *at;
        if (c == '\'' || c == '"') return literal(result);
        if (is_digit(c)) return end - at > 1 && at[1] == 'x' ? codes(result) : counted(result);
        if (letter(c)) {
            std::string_view name;
            result.what = item::rule;
            word(name);
            result.bytes = name.data();
            result.count = u32(name.size());
            return true;
        }
        ++at;
        switch (c) {
            case '(':
                return choice(result) && take(')');
            case '[':
                return repeated(']', 0, 1, result);
            case '{':
                return repeated('}', 0, item::no_limit, result);
            case '<':
                return repeated('>', 1, item::no_limit, result);
            case '.':
                result = one_of({{0, last_code}}, out);
                return true;
            case '!': {
                item inside;
                if (!unit(inside)) return false;
                result = group(item::except, {inside}, out);
                return true;
            }
            case '`':
                return set(result);
        }
        return false;
    }

    bool quoted(std::string_view& text) {
        skip();
        if (at == end || (*at != '\'' && *at != '"')) return false;
        const char* close = std::find(at + 1, end, *at);
        if (close == end) return false;
        text = {at + 1, u64(close - at - 1)};
        at = close + 1;
        return true;
    }

    // 'text' or 'a'~'z'
    bool literal(item& result) {
        std::string_view text, last;
        if (!quoted(text)) return false;
        result.bytes = text.data();
        result.count = u32(text.size());
        if (!take('~')) return true;
        if (!quoted(last) || text.size() != 1 || last.size() != 1) return false;
        result = one_of({{u8(text[0]), u8(last[0])}}, out);
        return true;
    }

    bool code(u32& value) {
        skip();
        if (end - at < 2 || at[0] != '0' || at[1] != 'x') return false;
        at += 2;
        return number(16, last_code, value);
    }
    bool codes(item& result) {
        code_range r;
        if (!code(r.low) || !take('~') || !code(r.high)) return false;
        result = one_of({r}, out);
        return true;
    }

    bool counted(item& result) {
        u32 times, again;
        if (!number(10, item::no_limit - 1, times) || !take('{')) return false;
        if (!repeated('}', times, times, result)) return false;
        return number(10, item::no_limit - 1, again) && again == times;
    }

    // Up to the closing backquote; the opening one is taken.
    bool set(item& result) {
        const char* close = std::find(at, end, '`');
        if (close == end) return false;
        std::vector<code_range> all;
        while (at != close) {
            const code_point c = code_at(at, close);
            all.push_back({c.code, c.code});
            at += c.width;
        }
        ++at;
        result = one_of(std::move(all), out);
        return true;
    }

    cst::body& out;
    const char* at;
    const char* const end;
    const char* far;
};

class linker {
public:
    explicit linker(cst::body& grammar) : all(grammar) {}

    void link(const recogniser* table, u64 count) {
        names();
        attach(table, count);
        each([this](item& i) { single_characters(i); });
        for (bool more = true; more;) {
            more = false;
            each([&more](item& i) { more |= what_begins(i); });
        }
        const std::vector<bool> flat = flat_rules();
        each([&](item& i) { look_ahead(i, flat); });
        chains();
    }

private:
    template <typename F>
    void each(F&& f) {
        for (auto& list : all.lists)
            for (item& i : list) f(i);
        for (auto& rule : all.rules) f(rule.what);
    }
    static bool names_rule(const item& i) { return i.what == item::rule; }
    u64 index_of(const item& rule) const { return rule.type - ast_cnt; }

    void names() {
        std::unordered_map<std::string_view, u64> index;
        for (u64 n = 0; n < all.rules.size(); ++n) index.try_emplace(all.rules[n].name, n);
        each([&](item& i) {
            if (!names_rule(i)) return;
            const auto found = index.find({i.bytes, i.count});
            if (found == index.end()) {
                std::printf("unkown identifier %.*s\n", int(i.count), i.bytes);
                std::exit(1);
            }
            i.type = u16(found->second + ast_cnt);
            i.items = &all.rules[found->second].what;
            i.count = 1;
        });
    }

    void attach(const recogniser* table, u64 count) {
        each([&](item& i) {
            if (!names_rule(i)) return;
            const auto* r = std::find_if(table, table + count, [&](const recogniser& candidate) {
                return candidate.rule == index_of(i);
            });
            if (r == table + count) return;
            if (!r->match) {
                i.quiet = true;
                return;
            }
            i.what = item::outside;
            i.match = r->match;
            for (const char* c = r->starts; c && *c; ++c) i.first.add(u8(*c));
            for (u32 byte = 0; !r->starts && byte < 0x100; ++byte) i.first.add(byte);
        });
    }

    // Whether the item is one character out of a set, which is collected. Looks through the names
    // of so many rules within rules; a rule that is one text stays a thing of its own.
    static bool characters(const item& i, std::vector<code_range>& set, int names) {
        switch (i.what) {
            case item::text:
                if (i.count != 1) return false;
                set.push_back({u8(*i.bytes), u8(*i.bytes)});
                return true;
            case item::character:
                set.insert(set.end(), i.ranges, i.ranges + i.count);
                return true;
            case item::choice:
                return std::all_of(i.items, i.items + i.count,
                                   [&](const item& part) { return characters(part, set, names); });
            case item::rule:
                return names > 0 && i.items->what != item::text &&
                       characters(*i.items, set, names - 1);
            default:
                return false;
        }
    }

    // Choices of single characters become one item. Repeated ones make no nodes.
    void single_characters(item& i) {
        std::vector<code_range> set;
        if (i.what == item::choice && characters(i, set, 0)) {
            i = one_of(std::move(set), all);
            return;
        }
        if (i.what != item::repeat || i.max == 1) return;
        item& round = *i.items;
        if (characters(round, set, 8)) round = one_of(set, all);
        const bool choice = round.what == item::choice;
        item* parts = choice ? round.items : &round;
        for (u32 n = 0; n < (choice ? round.count : 1); ++n) {
            set.clear();
            if (characters(parts[n], set, 8)) {
                parts[n] = one_of(set, all);
                parts[n].run = n == 0 && i.min <= 1 && i.max == item::no_limit;
            }
            parts[n].quiet |= parts[n].what == item::character || parts[n].what == item::except;
        }
    }

    // Works out nullable and first from the parts; true when that changed anything.
    static bool what_begins(item& i) {
        bool nullable = false;
        byte_set first;
        switch (i.what) {
            case item::text:
                nullable = i.count == 0;
                if (i.count) first.add(u8(*i.bytes));
                break;
            case item::except:
                for (u32 byte = 0; byte < 0x100; ++byte) first.add(byte);
                break;
            case item::sequence:
                nullable = true;
                for (u32 n = 0; nullable && n < i.count; ++n) {
                    first.merge(i.items[n].first);
                    nullable = i.items[n].nullable;
                }
                break;
            case item::choice:
                for (u32 n = 0; n < i.count; ++n) {
                    first.merge(i.items[n].first);
                    nullable |= i.items[n].nullable;
                }
                break;
            case item::repeat:
            case item::rule:
                first = i.items->first;
                nullable = i.items->nullable || (i.what == item::repeat && i.min == 0);
                break;
            case item::character:
            case item::outside:
                return false;
        }
        const bool changed = nullable != i.nullable;
        i.nullable = nullable;
        return i.first.merge(first) || changed;
    }

    // Rules that lead to no recursion: cheap enough to be matched just to see what stands behind
    // them.
    std::vector<bool> flat_rules() const {
        std::vector<bool> flat(all.rules.size());
        for (bool more = true; more;) {
            more = false;
            for (u64 n = 0; n < flat.size(); ++n) {
                if (flat[n] || !is_flat(all.rules[n].what, flat)) continue;
                flat[n] = more = true;
            }
        }
        return flat;
    }
    bool is_flat(const item& i, const std::vector<bool>& flat) const {
        if (names_rule(i)) return flat[index_of(i)];
        if (i.what == item::text || i.what == item::character || i.what == item::outside)
            return true;
        return std::all_of(i.items, i.items + i.count,
                           [&](const item& part) { return is_flat(part, flat); });
    }

    void look_ahead(item& i, const std::vector<bool>& flat) const {
        if (i.what != item::repeat) return;
        item& round = *i.items;
        if (round.what != item::sequence || round.count < 2 || round.items[1].nullable) return;
        item& blanks = round.items[0];
        i.ahead = names_rule(blanks) && blanks.nullable && flat[index_of(blanks)];
    }

    // The tail of a rule that is one level of a chain:  next, {blanks, operator, ...}
    static const item* tail_of(const item& body) {
        const bool level = body.what == item::sequence && body.count == 2 &&
                           names_rule(body.items[0]) && !body.items[0].quiet &&
                           body.items[1].what == item::repeat && body.items[1].min == 0 &&
                           body.items[1].ahead;
        return level ? &body.items[1] : nullptr;
    }

    void chains() {
        std::vector<const chain*> leads(all.rules.size());
        for (u64 n = 0; n < leads.size(); ++n) leads[n] = chain_from(n);
        each([&](item& i) {
            if (!names_rule(i)) return;
            if (!i.quiet) i.levels = leads[index_of(i)];
            i.blank = i.nullable;
        });
    }

    const chain* chain_from(u64 rule) {
        chain c;
        while (const item* tail = tail_of(all.rules[rule].what)) {
            const item* round = tail->items->items;
            if (!c.blanks) c.blanks = &round[0];
            if (round[0].type != c.blanks->type || c.levels.size() > all.rules.size()) break;
            c.levels.push_back({u16(rule + ast_cnt), tail});
            c.operators.merge(round[1].first);
            c.operand = &all.rules[rule].what.items[0];
            rule = index_of(*c.operand);
        }
        if (c.levels.size() < 2) return nullptr;
        return &all.chains.emplace_back(std::move(c));
    }

    cst::body& all;
};

}  // namespace

cst::cst(std::unique_ptr<body> b) : items(std::move(b)) {}
cst::~cst() = default;

u64 cst::rules() const {
    return items->rules.size();
}

adt::string::xstring_view cst::rule_name(u16 node_type) const {
    if (node_type < ast_cnt || node_type >= ast_cnt + rules()) return {};
    const std::string_view name = items->rules[node_type - ast_cnt].name;
    return {name.data(), name.size()};
}

std::unique_ptr<cst> parse_psg_syntax(const char* text, u64 length, err_info& err) {
    auto body = std::make_unique<cst::body>();
    body->text.assign(text, length);
    psg_reader reader(*body);
    const bool good = reader.read();
    err = {good ? err_info::none : err_info::bad_grammar, 0, text + reader.fault()};
    return good ? std::make_unique<cst>(std::move(body)) : nullptr;
}

void rid_ifr(cst& grammar, const recogniser* table, u64 count) {
    linker(*grammar.items).link(table, count);
}

std::unique_ptr<const cst> compile(const char* text, const recogniser* table, u64 count) {
    err_info err;
    auto grammar = parse_psg_syntax(text, std::char_traits<char>::length(text), err);
    if (!grammar) {
        std::printf("broken grammar at position: %d\n", int(err.pos - text));
        std::exit(1);
    }
    rid_ifr(*grammar, table, count);
    return grammar;
}

}  // namespace vor::algorithm::cfg_parser
