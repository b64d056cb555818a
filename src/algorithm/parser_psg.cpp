// Reads grammars written in psg notation.

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "algorithm/code_point.h"
#include "algorithm/parser_items.h"
#include "algorithm/str.h"

namespace vor::algorithm::cfg_parser {

namespace {

using str::is_digit;

constexpr u32 last_code = 0x10ffff;

item group(item::kind what, std::vector<item> parts, cst::body& out) {
    if (parts.size() == 1 && (what == item::sequence || what == item::choice)) return parts[0];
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
            if (str::is_space(*at)) {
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
            case '!':
            case '-': {
                item inside;
                if (!unit(inside)) return false;
                result = group(c == '!' ? item::except : item::absent, {inside}, out);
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

    // Reads up to the closing backquote; the opening one is already consumed.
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

}  // namespace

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
