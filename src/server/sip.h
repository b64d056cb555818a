// sip: who is at the other end of a socket.

#pragma once

#include <atomic>

#include "adt/xstring.h"

namespace vor {

// A closed socket's number goes to the next file that is opened, perhaps one of the database:
// nobody may touch the number of a peer that isn't open.
struct sip {
    u32 sid = 0;              // socket number, the session's name on the console
    adt::string::xstring ip;  // 127.0.0.1
    std::atomic<bool> open = false;
};

// Ends the connection, if it is there, and prints its number. Closing a socket takes it out of the
// event set as well.
void close_sid(sip& peer);

}  // namespace vor
