#include "shell/printer.h"

#include <algorithm>
#include <cstdio>

#include "algorithm/utf8.h"

namespace vor::shell {

using adt::vector;
using adt::string::xstring;
using adt::string::xstring_view;
using db::disk::dataset;

namespace {

constexpr u64 piece_length = 4096;

// The character at text and its length, 0 for a malformed one. Overlong forms and surrogates pass.
u64 next_character(const char* text, u32& code) {
    const u8 length = algorithm::decode_utf8(reinterpret_cast<const unsigned char*>(text), code);
    return length == 0xff ? 0 : length;
}

bool is_wide(u32 code) {
    static constexpr struct {
        u32 first, last;
    } wide[] = {
        {0x2E80, 0x2FD5},   {0x2FF0, 0x2FFB},   {0x3007, 0x3007},   {0x3100, 0x312F},
        {0x31A0, 0x31EF},   {0x3400, 0x4DBF},   {0x4E00, 0x9FFF},   {0xE400, 0xE5E8},
        {0xE600, 0xE6CF},   {0xE815, 0xE86F},   {0xF900, 0xFAFF},   {0x20000, 0x2A6DF},
        {0x2A700, 0x2EBEF}, {0x2F800, 0x2FA1F}, {0x30000, 0x3134F},
    };
    for (const auto& range : wide)
        if (code >= range.first && code <= range.last) return true;
    return false;
}

void append(xstring& out, char fill, u64 count) {
    out.resize(out.length + count, fill);
}

void fast_printf(xstring& text) {
    std::fwrite(text.data, 1, text.length, stdout);
    text.resize(0);
}

}  // namespace

u64 width_of_local(const char* text, u64 length) {
    u64 width = 0;
    u32 code;
    for (u64 at = 0; at < length;) {
        const u64 step = next_character(text + at, code);
        if (step == 0) break;
        if (step > 1)
            width += 2;
        else
            width += text[at] >= 0x20 && text[at] < 0x7F;
        at += step;
    }
    return width;
}

u64 width_of_client(const char* text, u64 length) {
    u64 width = 0;
    u32 code;
    for (u64 at = 0; at < length;) {
        const u64 step = next_character(text + at, code);
        if (step == 0) return width + 1;
        width += step > 1 && is_wide(code) ? 2 : 1;
        at += step;
    }
    return width;
}

void write_table(const dataset& set, width_of_fn width_of) {
    const u64 rows = set.rows(), cols = set.cols();
    vector<u64> widths;
    db::disk::text_room room;
    widths.reserve_exact(cols);
    for (const xstring& name : set.names) widths.push_back(width_of(name.data, name.length));
    for (const dataset::row& row : set.lines) {
        for (u64 c = 0; c < cols; ++c) {
            const xstring_view text = db::disk::val::as_str(row.values[c], room);
            widths[c] = std::max(widths[c], width_of(text.data, text.length));
        }
    }

    xstring out("\n|-");
    for (u64 c = 0; c < cols; ++c) {
        const xstring& name = set.names[c];
        const u64 surplus = widths[c] - width_of(name.data, name.length);
        append(out, '-', surplus / 2);
        out.append(name);
        append(out, '-', surplus - surplus / 2);
        out.append(c + 1 < cols ? "-|-" : "-| ");
    }
    out.append("\n");
    for (u64 r = 0; r < rows; ++r) {
        if (out.length > piece_length) fast_printf(out);
        out.append("| ");
        for (u64 c = 0; c < cols; ++c) {
            const xstring_view text = db::disk::val::as_str(set.row_at(r).values[c], room);
            out.append(text);
            append(out, ' ', widths[c] - width_of(text.data, text.length));
            out.append(c + 1 < cols ? " | " : " |");
        }
        out.append("\n");
    }
    fast_printf(out);
}

void print_table(const dataset& set, width_of_fn width_of) {
    std::fflush(stdout);
    char buffer[piece_length];
    std::setvbuf(stdout, buffer, _IOFBF, sizeof buffer);
    write_table(set, width_of);
    std::fflush(stdout);
    std::setvbuf(stdout, nullptr, _IONBF, 0);
}

}  // namespace vor::shell
