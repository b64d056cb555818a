// What the network shell and the client library do with their connection. db/wire.h has the
// frames.
//
// Each keeps the number of its socket and the buffer that it receives into; -1 is no socket, and
// every call with it fails. Failures leave their reason in errno; the callers print.

#pragma once

#include <span>

#include "adt/xstring.h"

namespace vor::client {

using adt::string::xstring;
using adt::string::xstring_view;

// A socket with the clients' options. room: the kernel's buffer size for each direction. An option
// that is refused prints a line and is skipped.
int open_socket(int room);
void close_socket(int& sd);

// The address is IPv4 in dotted decimals; anything else prints a line.
bool connect_to(int sd, const char* address, u16 port);

// Sends the whole frame, if possible with one send(): the server counts a login that arrives in
// pieces as failed attempts.
bool send_all(int sd, const xstring_view& frame);

// Receives one whole reply, in however many pieces it comes. reply holds what arrived in any case.
enum class received { reply, closed, error };
received receive(int sd, std::span<char> buffer, xstring& reply);

enum class login { accepted, refused, malformed_reply, no_reply, not_sent };
login log_in(int sd, std::span<char> buffer, const xstring_view& user,
             const xstring_view& password);

}  // namespace vor::client
