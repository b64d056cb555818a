// Built-in functions on texts. Texts are bytes: positions and lengths count them, only ASCII
// letters have case, and a multi-byte character can be cut.

#include <algorithm>
#include <cstring>

#include "algorithm/hash.h"
#include "algorithm/misc.h"
#include "algorithm/regex.h"
#include "algorithm/str.h"
#include "db/fn_kernels.h"
#include "db/val_number.h"
#include "util/refuse.h"

namespace vor::db::disk {

using namespace kind;
using algorithm::str::to_lower;
using algorithm::str::to_upper;

namespace {

// Positions in s, or all ones when p isn't found. An empty pattern is never found.

u64 first_of(const xstring_view& s, const xstring_view& p) {
    return u64(algorithm::str::find_first(s, p));
}

u64 last_of(const xstring_view& s, const xstring_view& p) {
    return u64(algorithm::last(s.data, 0, i64(s.length) - 1, p.data, p.length));
}

xstring_view first_byte(const xstring_view& p) {
    return {p.data, std::min<u64>(p.length, 1)};
}

xstring_view trimmed(xstring_view s, bool left, bool right) {
    while (left && s.length && s.data[0] == ' ') ++s.data, --s.length;
    while (right && s.length && s.data[s.length - 1] == ' ') --s.length;
    return s;
}

bool trim(col& out, const fn_args& args, bool left, bool right) {
    return takes(args, {text}) && per_row<1>(out, args, [=](const val& s) {
               return val::fs_from_str(trimmed(s.text(), left, right));
           });
}

// The text with every byte changed, in its own type. Other values stay as they are: only the first
// one of a column was checked.
val mapped(const val& s, char (*change)(const char&)) {
    if (!s.info().is_string()) return s;
    xstring t(s.text());
    std::transform(t.data, t.data + t.length, t.data, change);
    return val::from_bytes(s.info(), t.data, t.length);
}

u64 position(const val& v) {
    return u64(val::val_x2u64(v, true));
}

val cut(const val& s, const val& pos, const val& count) {
    const xstring_view t = s.text();
    const u64 from = std::min(position(pos), t.length);
    return val::fs_from_str(t.data + from, std::min(position(count), t.length - from));
}

// Whether p is within this edit distance of s, or of a part of s that is as long as p.
bool resembles(const xstring_view& s, const xstring_view& p, u64 distance) {
    if (s.length == 0 || p.length == 0) return false;
    if (s.length < p.length)
        return algorithm::lvst_dis_v1(s.data, s.length, p.data, p.length) <= distance;
    for (u64 i = 0; i + p.length <= s.length; ++i)
        if (algorithm::lvst_dis_v1(s.data + i, p.length, p.data, p.length) <= distance) return true;
    return false;
}

}  // namespace

#define VOR_X2STR(name, conversion)                                          \
    bool col::eval_fn_##name(col& out, const fn_args& args) {                \
        return takes(args, {any}) && per_row<1>(out, args, val::conversion); \
    }
VOR_X2STR(x2str04, val_x2str4)
VOR_X2STR(x2str08, val_x2str8)
VOR_X2STR(x2str16, val_x2str16)
VOR_X2STR(x2str32, val_x2str32)
VOR_X2STR(x2str64, val_x2str64)
VOR_X2STR(x2str128, val_x2str128)
VOR_X2STR(x2str256, val_x2str256)
VOR_X2STR(raw2hex, val_raw2hex)
#undef VOR_X2STR

// Only for a single text.
bool col::eval_fn_hex2raw(col& out, const fn_args& args) {
    if (!takes(args, {text}, "hex2raw") || args[0].rows() != 1) return false;
    if (args[0].values[0].is_null()) return one_row(out, val());
    const xstring_view hex = args[0].values[0].text();
    return one_row(out, val::val_hex2str(hex.data, hex.length));
}

bool col::eval_fn_concat(col& out, const fn_args& args) {
    return takes(args, {text, text}, "concat") &&
           per_row<2>(out, args, [](const val& a, const val& b) { return a + b; });
}

bool col::eval_fn_length(col& out, const fn_args& args) {
    return takes(args, {text}, "length") &&
           per_row<1>(out, args, [](const val& s) { return val(s.text().length); });
}

bool col::eval_fn_contain(col& out, const fn_args& args) {
    return takes(args, {text, text}, "contain") &&
           per_row<2>(out, args, [](const val& s, const val& p) {
               return truth(first_of(s.text(), p.text()) != npos);
           });
}

bool col::eval_fn_starts(col& out, const fn_args& args) {
    return takes(args, {text, text}, "starts") &&
           per_row<2>(out, args, [](const val& s, const val& p) {
               return truth(algorithm::str::starts_with(s.text(), p.text()));
           });
}

bool col::eval_fn_ends(col& out, const fn_args& args) {
    return takes(args, {text, text}, "ends") &&
           per_row<2>(out, args, [](const val& s, const val& p) {
               return truth(algorithm::str::ends_with(s.text(), p.text()));
           });
}

bool col::eval_fn_find_first(col& out, const fn_args& args) {
    return takes(args, {text, text}, "find_first") &&
           per_row<2>(out, args,
                      [](const val& s, const val& p) { return val(first_of(s.text(), p.text())); });
}

bool col::eval_fn_find_last(col& out, const fn_args& args) {
    return takes(args, {text, text}, "find_last") &&
           per_row<2>(out, args,
                      [](const val& s, const val& p) { return val(last_of(s.text(), p.text())); });
}

// Only the first byte of the second text counts.
bool col::eval_fn_find_first_of(col& out, const fn_args& args) {
    return takes(args, {text, text}, "find_first_of") &&
           per_row<2>(out, args, [](const val& s, const val& p) {
               return val(first_of(s.text(), first_byte(p.text())));
           });
}

bool col::eval_fn_find_last_of(col& out, const fn_args& args) {
    return takes(args, {text, text}, "find_last_of") &&
           per_row<2>(out, args, [](const val& s, const val& p) {
               return val(last_of(s.text(), first_byte(p.text())));
           });
}

bool col::eval_fn_trim_l(col& out, const fn_args& args) {
    return trim(out, args, true, false);
}

bool col::eval_fn_trim_r(col& out, const fn_args& args) {
    return trim(out, args, false, true);
}

bool col::eval_fn_trim(col& out, const fn_args& args) {
    return trim(out, args, true, true);
}

bool col::eval_fn_lcase(col& out, const fn_args& args) {
    return takes(args, {text}, "lcase") &&
           per_row<1>(out, args, [](const val& s) { return mapped(s, to_lower); });
}

bool col::eval_fn_ucase(col& out, const fn_args& args) {
    return takes(args, {text}, "ucase") &&
           per_row<1>(out, args, [](const val& s) { return mapped(s, to_upper); });
}

// Every way to write a single text in lower and upper case; the first letter changes fastest.
bool col::eval_fn_all_case(col& out, const fn_args& args) {
    if (!takes(args, {text}, "lcase") || args[0].rows() != 1) return false;
    xstring t(args[0].values[0].text());
    if (t.length == 0) return true;

    adt::vector<u64> letters;
    for (u64 i = 0; i < t.length; ++i)
        if (algorithm::str::is_alphet(t.data[i])) letters.push_back(i);
    if (letters.size >= 64 || u64{1} << letters.size > max_generated_rows) return too_many_rows();

    out.resize(u64{1} << letters.size);
    for (u64 i = 0; i < out.rows(); ++i) {
        for (u64 k = 0; k < letters.size; ++k) {
            char& c = t.data[letters[k]];
            c = i >> k & 1 ? to_upper(c) : to_lower(c);
        }
        out.ids[i] = dataset::no_row;
        out.values[i] = val::fs_from_str(t);
    }
    return true;
}

// Replaces bytes pos .. pos + count - 1; with a count of 0, nothing is inserted. Fails when they
// aren't all inside the text.
bool col::eval_fn_replace(col& out, const fn_args& args) {
    if (!takes(args, {text, integer, integer, text})) return false;
    bool inside = true;
    per_row<4>(out, args, [&](const val& s, const val& pos, const val& count, const val& by) {
        const xstring_view t = s.text();
        const u64 from = position(pos), n = position(count);
        inside &= from <= t.length && n <= t.length - from;
        if (!inside || n == 0) return val::fs_from_str(t);
        return val::fs_from_str(xstring_view(t.data, from) + by.text() +
                                xstring_view(t.data + from + n, t.length - from - n));
    });
    return inside || util::refuse("replace() reaches beyond the end of a text.\n");
}

// From a position on, at most up to the end of the text.
bool col::eval_fn_substr(col& out, const fn_args& args) {
    return takes(args, {any, integer, integer}) && per_row<3>(out, args, cut);
}

// The edit distance is half the pattern's length unless the third argument gives one for all rows.
bool col::eval_fn_fuzzy_match(col& out, const fn_args& args) {
    if (args.size < 2 || args[0].rows() == 0 || args[1].rows() == 0) return false;
    if (!is_kind(args[0], text) || !is_kind(args[1], text)) return wrong_kind("reg_match");
    const u64 given = args.size > 2 ? u8(val::val_x2u08(args[2].val_at(0), true)) : 0;
    per_row<2>(out, args, [=](const val& s, const val& p) {
        return truth(resembles(s.text(), p.text(), given ? given : p.text().length / 2));
    });
    for (u64 i = 0; i < out.rows(); ++i) out.ids[i] = args[0].id_at(i);
    return true;
}

// The result has the rows of the texts, even when there are none; further patterns are ignored.
bool col::eval_fn_reg_match(col& out, const fn_args& args) {
    if (args.size != 2) return false;
    const col &texts = args[0], &patterns = args[1];
    if (!is_kind(texts, text) || !is_kind(patterns, text))
        return util::refuse("unsupport function reg_match\n");
    algorithm::reg_v1 expression;
    out.ids = texts.ids;
    out.values.reserve_exact(texts.rows());
    for (u64 i = 0; i < texts.rows(); ++i) {
        if (texts.values[i].is_null() || patterns.val_at(i).is_null()) {
            out.values.push_back(val());
            continue;
        }
        const xstring_view s = texts.values[i].text();
        const xstring_view subject(s.data, s.length ? strnlen(s.data, s.length) : 0);
        out.values.push_back(val(i32{expression.match(patterns.val_at(i).text(), subject)}));
    }
    return true;
}

bool col::eval_fn_hash_passwd(col& out, const fn_args& args) {
    return takes(args, {text}, "hash_passwd") && per_row<1>(out, args, [](const val& s) {
               return val::fs_from_str(db::hash_passwd(xstring(s.text())));
           });
}

}  // namespace vor::db::disk
