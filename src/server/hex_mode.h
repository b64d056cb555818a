// How the console shows bytes: group * factor of them a line, in groups of hexadecimal digits.

#pragma once

#include "adt/xstring.h"

namespace vor::comm_st {

using adt::string::xstring;

struct hex_mode {
    u8 first = 1, second = 1;  // two flags, kept for the text form
    u16 group = 8;
    u16 gap = 1;
    u16 factor = 4;

    xstring as_str() const;  // 1:8:4:1:1, being first, group, factor, gap, second

    // Replaces data with its dump; text_gap spaces precede the text column.
    static void hex_mode_str(xstring& data, const u16& group, const u16& factor, const u16& gap,
                             const u16& text_gap, bool text);
};

}  // namespace vor::comm_st
