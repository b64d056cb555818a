#include "algorithm/toml.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <string>

#include "algorithm/parser.h"
#include "algorithm/str.h"
#include "algorithm/utf8.h"

namespace vor::algorithm {

namespace {

using cfg_parser::ast_v2;
using cfg_parser::children;

constexpr char toml_psg[] = R"psg(
syntax = document;
document = {line, newline}, line;
line = blank, [heading | pair], blank, [remark];
heading = '[', blank, key, blank, ']';
pair = key, blank, '=', blank, value;
key = bare | basic | literal;
bare = <'0'~'9' | 'A'~'Z' | 'a'~'z' | '-' | '_'>;
value = boolean | float | integer | basic | literal | array | inline;
boolean = 'true' | 'false';
float = ['+' | '-'], digits, ('.', digits, [power] | power);
power = ('e' | 'E'), ['+' | '-'], digits;
integer = '0x', hex, {['_'], hex} | ['+' | '-'], digits;
digits = digit, {['_'], digit};
digit = '0'~'9';
hex = '0'~'9' | 'A'~'F' | 'a'~'f';
basic = '"', {0x20~0x21 | 0x23~0x5b | 0x5d~0x10ffff | 0x09~0x09 | escape}, '"';
escape = '\', (`"\bfnrt` | 'u', 4{hex}4 | 'U', 8{hex}8);
literal = "'", {0x20~0x26 | 0x28~0x10ffff | 0x09~0x09}, "'";
array = '[', gap, [value, {gap, ',', gap, value}, gap, [',', gap]], ']';
inline = '{', blank, [pair, {blank, ',', blank, pair}, blank], '}';
blank = {' ' | 0x09~0x09};
gap = {' ' | 0x09~0x09 | newline | remark};
remark = '#', {0x09~0x09 | 0x20~0x10ffff};
newline = 0x0a~0x0a | 0x0d~0x0d, 0x0a~0x0a;
)psg";

// Node types, in the order of the rules.
enum : u16 {
    n_syntax = cfg_parser::ast_cnt,
    n_document,
    n_line,
    n_heading,
    n_pair,
    n_key,
    n_bare,
    n_value,
    n_boolean,
    n_float,
    n_power,
    n_integer,
    n_digits,
    n_digit,
    n_hex,
    n_basic,
    n_escape,
    n_literal,
    n_array,
    n_inline,
};

const cfg_parser::cst& grammar() {
    static const auto compiled = cfg_parser::compile(toml_psg);
    return *compiled;
}

// Appends the character of the escape at `at` and moves past it. False if its code is invalid.
bool unescape(const char*& at, std::string& out) {
    static constexpr char letters[] = "\"\\bfnrt", meaning[] = "\"\\\b\f\n\r\t";
    const char letter = at[1];
    at += 2;
    if (letter != 'u' && letter != 'U') {
        out += meaning[std::find(letters, std::end(letters), letter) - letters];
        return true;
    }
    const u32 digits = letter == 'u' ? 4 : 8;
    const u32 code = str::hex_code(at, digits);
    at += digits;
    unsigned char bytes[4];
    const i32 width = code >= 0xd800 && code < 0xe000 ? -1 : encode_utf8(code, bytes);
    if (width > 0) out.append(reinterpret_cast<char*>(bytes), u64(width));
    return width > 0;
}

template <typename T, typename... Base>
bool number(std::string digits, T& value, Base... base) {
    std::erase(digits, '_');
    const char* from = digits.data() + (digits[0] == '+');
    return std::from_chars(from, digits.data() + digits.size(), value, base...).ec == std::errc();
}

}  // namespace

// Turns a syntax tree into values. On failure, fault is the position.
struct toml::builder {
    toml& out;
    const char* fault = nullptr;

    const table* document(const ast_v2* root) {
        table* top = &new_table();
        table* open = top;
        for (const ast_v2& line : children(*root)) {
            if (line.type != n_line) continue;
            if (const ast_v2* heading = child(line, n_heading)) {
                val* v = entry(*top, child(*heading, n_key));
                if (!v) return nullptr;
                open = &new_table();
                v->kind = val::entries;
                v->as_entries = open;
            }
            const ast_v2* p = child(line, n_pair);
            if (p && !pair(*open, p)) return nullptr;
        }
        return top;
    }

private:
    bool mark_bad(const ast_v2* node) {
        fault = node->start;
        return false;
    }

    table& new_table() {
        table& t = out.tables.emplace_back();
        t.document = &out.document_name;
        return t;
    }

    // A new value for the key; null if the key exists or has an invalid escape.
    val* entry(table& t, const ast_v2* key) {
        const xstring* name = text(key->first());
        if (!name) return nullptr;
        val& v = out.vals.emplace_back();
        if (t.vals.emplace(std::string_view(name->data, name->length), &v).second) return &v;
        mark_bad(key);
        return nullptr;
    }

    bool pair(table& t, const ast_v2* node) {
        val* v = entry(t, child(*node, n_key));
        return v && value(*v, child(*node, n_value)->first());
    }

    const xstring* text(const ast_v2* node) {
        const bool quoted = node->type != n_bare;
        const char* at = node->start + quoted;
        const char* end = node->end() - quoted;
        std::string bytes;
        while (at != end) {
            if (node->type != n_basic || *at != '\\') {
                bytes += *at++;
            } else if (!unescape(at, bytes)) {
                mark_bad(node);
                return nullptr;
            }
        }
        return &out.texts.emplace_back(bytes.data(), bytes.size());
    }

    bool value(val& v, const ast_v2* node) {
        const std::string written(node->start, node->length);
        switch (node->type) {
            case n_boolean:
                v.kind = val::boolean;
                v.as_boolean = written == "true";
                return true;
            case n_integer: {
                v.kind = val::integer;
                const bool hex = written.starts_with("0x");
                return number(written.substr(hex ? 2 : 0), v.as_integer, hex ? 16 : 10) ||
                       mark_bad(node);
            }
            case n_float:
                v.kind = val::real;
                return number(written, v.as_real) || mark_bad(node);
            case n_array:
                return list(v, node);
            case n_inline:
                return entries(v, node);
            default:
                v.kind = val::string;
                v.as_string = text(node);
                return v.as_string;
        }
    }

    bool list(val& v, const ast_v2* node) {
        array& a = out.arrays.emplace_back();
        v.kind = val::list;
        v.as_list = &a;
        for (const ast_v2& part : children(*node)) {
            if (part.type != n_value) continue;
            val& item = out.vals.emplace_back();
            a.items.push_back(&item);
            if (!value(item, part.first())) return false;
        }
        return true;
    }

    bool entries(val& v, const ast_v2* node) {
        table& t = new_table();
        v.kind = val::entries;
        v.as_entries = &t;
        for (const ast_v2& part : children(*node)) {
            if (part.type == n_pair && !pair(t, &part)) return false;
        }
        return true;
    }
};

const toml::table* toml::parse(const xstring& document, const xstring& name) {
    document_name = name;
    texts.clear();
    vals.clear();
    arrays.clear();
    tables.clear();

    cfg_parser::syntax_tree tree;
    const ast_v2* root = cfg_parser::eval(grammar(), document.data, document.length, tree);
    builder b{*this, cfg_parser::eval_err.pos};
    const table* top = root && root->length == document.length ? b.document(root) : nullptr;
    if (!top) std::printf("error at position: %d\n", int(b.fault - document.data));
    return top;
}

const toml::val* toml::table::operator[](const xstring_view& key) const {
    const auto found = vals.find({key.data, key.length});
    return found == vals.end() ? nullptr : found->second;
}

const toml::val* toml::table::of_kind(const xstring_view& key, val::kind_t kind) const {
    const val* v = (*this)[key];
    if (!v || v->kind == kind || (kind == val::real && v->kind == val::integer)) return v;
    const char* const wanted = kind == val::boolean   ? "true or false"
                               : kind == val::integer ? "an integer"
                               : kind == val::real    ? "a number"
                               : kind == val::string  ? "a text"
                               : kind == val::list    ? "a list"
                                                      : "a table";
    std::printf("%s: %.*s is ignored, it must be %s.\n", document->data, int(key.length), key.data,
                wanted);
    return nullptr;
}

const toml::table& toml::val::sub() const {
    static const table none;
    return kind == entries ? *as_entries : none;
}

const toml::table& toml::table::sub(const xstring_view& key) const {
    static const table none;
    const val* v = of_kind(key, val::entries);
    return v ? *v->as_entries : none;
}

const toml::array& toml::table::list(const xstring_view& key) const {
    static const array none;
    const val* v = of_kind(key, val::list);
    return v ? *v->as_list : none;
}

}  // namespace vor::algorithm
