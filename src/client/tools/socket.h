// Socket functions for programs that talk to the server directly.

#pragma once

#include "adt/xstring.h"

namespace vor::client {

// Sends the whole text, waiting while the socket's buffer is full. Returns 0 or, after a message,
// -1.
int write_cp(int sd, const adt::string::xstring& data);

// Prints twelve options, one per line: of time limits the seconds, of lingering whether it is on.
// -1: the socket has no such option.
void sockopt_info(int sd);

void set_noblock_mode(int sd);

}  // namespace vor::client
