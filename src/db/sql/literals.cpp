#include "db/sql/literals.h"

#include <algorithm>

#include "algorithm/str.h"
#include "algorithm/utf8.h"

namespace vor::db::sql {

using disk::val;

namespace {

xstring_view between(const char* open, const char* close) {
    return {open + 1, u64(close - open - 1)};
}

// What the letter after a backslash means; 0 for x, u and U.
char control_of(char letter) {
    constexpr char letters[] = "abfnrtv\"'\\";
    constexpr char meanings[] = "\a\b\f\n\r\t\v\"'\\";
    for (u64 i = 0; i + 1 < sizeof letters; ++i)
        if (letters[i] == letter) return meanings[i];
    return 0;
}

// The content of "x(content)x".
xstring_view raw_content(const xstring_view& piece) {
    u64 open = 1;
    while (piece.data[open] != '(') ++open;
    return {piece.data + open + 1, piece.length - 2 * open - 2};
}

// There is no sign here: the grammar reads a leading one as an operator.
val eval_int(const node& integer) {
    u64 value;
    if (!magnitude(*integer.first(), value)) return val();
    const node* suffix = child(integer, r_int_sfx);
    switch (suffix ? suffix->end()[-1] : '8') {
        case '1':
            return val(u8(value));
        case '2':
            return val(u16(value));
        case '4':
            return val(u32(value));
        default:
            return val(value);
    }
}

val eval_flt(const node& number) {
    const xstring digits(number.text());  // NUL-terminated
    // A float by way of a double would be rounded twice.
    if (has_literal(number, "f")) return val(algorithm::str::to_float(digits.data));
    return val(algorithm::str::to_double(digits.data));
}

// One character takes at most four bytes.
val eval_char(const node& character) {
    const xstring bytes = from_bs(between(character.start, character.end() - 1));
    if (bytes.length < 4) return val(disk::fs_str<4>(bytes.data, bytes.length));
    return val(disk::fs_str<8>(bytes.data, bytes.length));
}

}  // namespace

xstring from_bs(const xstring_view& text) {
    xstring out;
    out.resize(text.length);
    u64 used = 0;
    for (u64 at = 0; at < text.length;) {
        const char* escape = text.data + at;
        const u64 left = text.length - at;
        const char letter = *escape == '\\' && left > 1 ? escape[1] : 0;
        if (const char control = letter ? control_of(letter) : 0) {
            out.data[used++] = control;
            at += 2;
            continue;
        }
        const u32 digits = letter == 'x' ? 2 : letter == 'u' ? 4 : 8;
        if (!letter || left < 2 + digits) {  // no escape: a\c in a name that has had them replaced
            out.data[used++] = text.data[at++];
            continue;
        }
        const u32 code = algorithm::str::hex_code(escape + 2, digits);
        at += 2 + digits;
        if (digits == 2) {
            out.data[used++] = char(code);
            continue;
        }
        unsigned char bytes[4];
        const i32 count = algorithm::encode_utf8(code, bytes);
        if (count < 0) break;  // no character has this code: the text ends here
        for (i32 i = 0; i < count; ++i) out.data[used++] = char(bytes[i]);
    }
    out.resize(used);
    return out;
}

xstring fot_name(const node& name) {
    const node& written = *name.first();
    if (written.type == r_field_name) return fot_name(written);
    if (written.type == r_bare_string) return xstring(written.text());
    return from_bs(between(written.start, written.end() - 1));
}

xstring eval_str(const node& string) {
    xstring out;
    const char* open = nullptr;
    for (const node& part : children(string)) {
        if (part.type == r_raw_string) {
            out.append(raw_content(part.text()));
        } else if (is_literal(part, "\"")) {
            if (open) out.append(from_bs(between(open, part.start)));
            open = open ? nullptr : part.start;
        }
    }
    return out;
}

val eval_constant(const node& constant) {
    const node& literal = *constant.first();
    switch (literal.type) {
        case r_integer:
            return eval_int(literal);
        case r_float:
            return eval_flt(literal);
        case r_string:
            return val::fs_from_str(eval_str(literal));
        case r_character:
            return eval_char(literal);
        default:
            return val(u8(literal.text() == "true"));
    }
}

bool magnitude(const node& number, u64& value) {
    const xstring_view text = number.text();
    const u64 base = number.type == r_uint_dec ? 10 : number.type == r_uint_hex ? 16 : 2;
    value = 0;
    for (u64 i = base == 10 ? 0 : 2; i < text.length; ++i) {
        const u64 digit = algorithm::str::hex_code(text.data + i, 1);
        if (__builtin_mul_overflow(value, base, &value) ||
            __builtin_add_overflow(value, digit, &value))
            return false;
    }
    return true;
}

u64 eval_count(const node& digits) {
    u64 count;
    return magnitude(digits, count) ? count : ~u64{0};
}

positions positions_of(const node& range, u64 rows) {
    u64 numbers[2] = {1, 0};
    u64 given = 0;
    for (const node& part : children(range))
        if (part.type == r_uint_dec) numbers[given++] = eval_count(part);
    const auto [a, b] = numbers;
    const u64 most = std::min(a, rows);
    if (*range.start == 'f') return {0, most};
    if (*range.start == 'l') return {rows - most, rows};
    const u64 last = std::min(*range.start == 'n' ? a : b, rows);
    return a && a <= last ? positions{a - 1, last} : positions{0, 0};
}

}  // namespace vor::db::sql
