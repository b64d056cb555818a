// sip: the peer at the other end of a socket.

#pragma once

#include <atomic>
#include <chrono>

#include "adt/xstring.h"

namespace vor {

// The event thread sets the number, the address and the time before a connection's first request;
// then every thread may read them.
struct sip {
    u32 sid = 0;              // socket number, the session's name on the console
    adt::string::xstring ip;  // 127.0.0.1
    std::chrono::steady_clock::time_point since;  // when it connected
    std::atomic<bool> logged_in = false;
    std::atomic<bool> open = false;
};

// Ends the connection, if there is one, and prints its number. The number stays in use until the
// dispatcher releases the slot (server/mtp.h).
void close_sid(sip& peer);

}  // namespace vor
