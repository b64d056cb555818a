// What a program that speaks to the server itself may want to do with its socket.

#pragma once

#include "adt/xstring.h"

namespace vor::client {

// Sends the whole text, waiting for room where the socket has none. -1 when it couldn't, which it
// has explained, else 0.
int write_cp(int sd, const adt::string::xstring& data);

// Prints twelve options, one a line; of times the seconds, of lingering whether it is on. -1: the
// socket has no such option.
void sockopt_info(int sd);

void set_noblock_mode(int sd);

}  // namespace vor::client
