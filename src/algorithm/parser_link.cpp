// Links the rules of a grammar and derives from them what a parse may skip.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <unordered_map>

#include "algorithm/parser_items.h"

namespace vor::algorithm::cfg_parser {

namespace {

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

    // Whether the item is one character out of a set, which is collected. Follows rule names up to
    // `names` levels deep, but not to a rule that is a single text.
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

    // Merges a choice of single characters into one item. Repeated characters make no nodes.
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

    // Derives nullable and first from the parts. Returns whether anything changed.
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
            case item::absent:
                nullable = true;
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

    // Rules without recursion: cheap enough to be matched just to see what follows them.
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
            if (i.blank) i.spaces = spaces_of(*i.items);
        });
    }

    // The characters that a repetition tries first, if they make no nodes.
    static const item* spaces_of(const item& body) {
        if (body.what != item::repeat || body.min || body.max != item::no_limit) return nullptr;
        const item& round = *body.items;
        if (round.nullable) return nullptr;
        const item& first = round.what == item::choice ? *round.items : round;
        return first.what == item::character && first.quiet && first.run ? &first : nullptr;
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

void rid_ifr(cst& grammar, const recogniser* table, u64 count) {
    linker(*grammar.items).link(table, count);
}

}  // namespace vor::algorithm::cfg_parser
