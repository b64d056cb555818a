// The server's main loop: one thread that accepts connections, hands their sockets to the
// dispatcher (server/mtp.h) and reads the console.

#pragma once

#include "adt/map.h"
#include "adt/xstring.h"

namespace vor {

struct server_settings {
    u16 def_port = 55555;
    int mm = 4;                       // the dispatcher's mode: which thread handles a request
    int fsn = 32, qsn = 32, qn = 32;  // threads of the modes 2, 3 and 4

    adt::map<adt::string::xstring, adt::string::xstring> users;  // name -> hash_passwd
};

// The handler of SIGINT and SIGTERM. The first one ends the server through its event loop, so that
// no request is cut short. After a second, another one ends it at once, whatever it is doing.
void want_exit(int signal);

// Opens the database ./qdb and serves it until a signal or the console's "exit" comes. Returns the
// program's exit status: -1, after a message, when it couldn't start.
int run_server(const server_settings& settings);

}  // namespace vor
