#include "shell/printer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "algorithm/code_point.h"
#include "algorithm/utf8.h"

namespace vor::shell {

using adt::vector;
using adt::string::xstring;
using adt::string::xstring_view;
using db::disk::dataset;
using db::disk::val;

namespace {

// The character at text and its length, 0 for a malformed one. Overlong forms and surrogates pass.
u64 next_character(const char* text, u64 left, u32& code) {
    char end[5] = {};  // a text may end within a character
    if (left < sizeof end - 1) text = static_cast<const char*>(std::memcpy(end, text, left));
    const u8 length = algorithm::decode_utf8(reinterpret_cast<const unsigned char*>(text), code);
    return length == 0xff ? 0 : length;
}

// Buffers what is printed.
class output {
public:
    ~output() { std::fwrite(piece, 1, used, stdout); }

    output& add(const xstring_view& text) {
        if (char* to = room_for(text.length))
            std::memcpy(to, text.data, text.length);
        else
            std::fwrite(text.data, 1, text.length, stdout);
        return *this;
    }
    output& fill(char c, u64 count) {
        for (u64 some; count; count -= some) {
            some = std::min(count, sizeof piece);
            std::memset(room_for(some), c, some);
        }
        return *this;
    }

private:
    // Null when n exceeds the buffer; all earlier output has been written then.
    char* room_for(u64 n) {
        if (used + n > sizeof piece) {
            std::fwrite(piece, 1, used, stdout);
            used = 0;
        }
        if (n > sizeof piece) return nullptr;
        return piece + std::exchange(used, used + n);
    }

    char piece[16384];
    u64 used = 0;
};

// Whether all bytes are visible ASCII characters, as they are in most cells.
bool is_plain(const char* text, u64 length) {
    constexpr u64 ones = 0x0101010101010101, high = ones * 0x80;
    u64 others = 0;
    for (; length >= 8; text += 8, length -= 8) {
        u64 word;
        std::memcpy(&word, text, sizeof word);
        others |= word | (word - ones * 0x20) | (word + ones);
    }
    for (; length; ++text, --length) others |= *text < 0x20 || *text == 0x7F ? high : 0;
    return !(others & high);
}

}  // namespace

u64 width_of_local(const char* text, u64 length) {
    if (is_plain(text, length)) return length;
    u64 width = 0;
    u32 code;
    for (u64 at = 0; at < length;) {
        const u64 step = next_character(text + at, length - at, code);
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
    if (is_plain(text, length)) return length;
    u64 width = 0;
    u32 code;
    for (u64 at = 0; at < length;) {
        const u64 step = next_character(text + at, length - at, code);
        if (step == 0) return width + 1;
        width += step > 1 && algorithm::is_chinese_unicode(code) ? 2 : 1;
        at += step;
    }
    return width;
}

static vector<u64> widths_of(const dataset& set, width_of_fn width_of) {
    vector<u64> widths;
    widths.reserve_exact(set.cols());
    for (const xstring& name : set.names) widths.push_back(width_of(name.data, name.length));
    for (const dataset::row& row : set.lines) {
        for (u64 c = 0; c < set.cols(); ++c) {
            const val& cell = row.values[c];
            const u64 width = cell.info().is_string()
                                  ? width_of(cell.text().data, cell.text().length)
                                  : val::str_length(cell);
            widths[c] = std::max(widths[c], width);
        }
    }
    return widths;
}

// The set may have used up the memory: only the widths need more.
void write_table(const dataset& set, width_of_fn width_of) {
    const u64 rows = set.rows(), cols = set.cols();
    vector<u64> widths;
    try {
        widths = widths_of(set, width_of);
    } catch (const std::bad_alloc&) {
        std::puts("the rows can't be shown: that needs more memory than is free");
        return;
    }
    db::disk::text_room room;

    output out;
    out.add("\n|-");
    for (u64 c = 0; c < cols; ++c) {
        const xstring& name = set.names[c];
        const u64 surplus = widths[c] - width_of(name.data, name.length);
        out.fill('-', surplus / 2).add(name).fill('-', surplus - surplus / 2);
        out.add(c + 1 < cols ? "-|-" : "-| ");
    }
    out.add("\n");
    for (u64 r = 0; r < rows; ++r) {
        out.add("| ");
        for (u64 c = 0; c < cols; ++c) {
            const val& cell = set.row_at(r).values[c];
            const xstring_view text = val::as_str(cell, room);
            const u64 width =
                cell.info().is_string() ? width_of(text.data, text.length) : text.length;
            out.add(text).fill(' ', widths[c] - width).add(c + 1 < cols ? " | " : " |");
        }
        out.add("\n");
    }
}

void print_table(const dataset& set, width_of_fn width_of) {
    struct buffered_output {
        char buffer[4096];
        buffered_output() {
            std::fflush(stdout);
            std::setvbuf(stdout, buffer, _IOFBF, sizeof buffer);
        }
        ~buffered_output() {
            std::fflush(stdout);
            std::setvbuf(stdout, nullptr, _IONBF, 0);
        }
    } const output;
    write_table(set, width_of);
}

}  // namespace vor::shell
