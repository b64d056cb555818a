// Records that describe a connection and how its traffic is shown.

#pragma once

#include <atomic>

#include "adt/xstring.h"

namespace vor {

// Who is at the other end of a socket. A closed socket's number goes to the next file that is
// opened, perhaps one of the database: nobody may touch the number of a peer that isn't open.
struct sip {
    u32 sid = 0;              // socket number, the session's name on the console
    adt::string::xstring ip;  // 127.0.0.1
    std::atomic<bool> open = false;
};

// Ends the connection, if it is there, and prints its number. Closing a socket takes it out of the
// event set as well.
void close_sid(sip& peer);

}  // namespace vor

namespace vor::comm_st {

using adt::string::xstring;

// How the console shows bytes: group * factor of them a line, in groups of hexadecimal digits.
struct hex_mode {
    u8 first = 1, second = 1;  // two flags, kept for the text form
    u16 group = 8;
    u16 gap = 1;
    u16 factor = 4;

    xstring as_str() const;  // 1:8:4:1:1, being first, group, factor, gap, second

    // Replaces data by its dump; text_gap spaces stand in front of the text column.
    static void hex_mode_str(xstring& data, const u16& group, const u16& factor, const u16& gap,
                             const u16& text_gap, bool text);
};

}  // namespace vor::comm_st
