#include "client/tools/socket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "client/connection.h"

namespace vor::client {

int write_cp(int sd, const adt::string::xstring& data) {
    if (send_all(sd, data)) return 0;
    std::printf("send error %s\n", std::strerror(errno));
    return -1;
}

void sockopt_info(int sd) {
    static constexpr struct {
        const char* name;
        int option, level = SOL_SOCKET;
    } options[] = {
        {"reuse", SO_REUSEADDR},     {"broacast", SO_BROADCAST},  {"linger", SO_LINGER},
        {"rcvbuf", SO_RCVBUF},       {"sndbuf", SO_SNDBUF},       {"rcvlowat", SO_RCVLOWAT},
        {"sndlowat", SO_SNDLOWAT},   {"rcvtimeo", SO_RCVTIMEO},   {"sndtimeo", SO_SNDTIMEO},
        {"bsdcompat", SO_BSDCOMPAT}, {"keepalive", SO_KEEPALIVE}, {"ttl", IP_TTL, IPPROTO_IP},
    };
    for (const auto& o : options) {
        int value = -1;  // the first part of longer ones
        socklen_t length = sizeof value;
        getsockopt(sd, o.level, o.option, &value, &length);
        std::printf("%s = %d\n", o.name, value);
    }
}

void set_noblock_mode(int sd) {
    const int flags = fcntl(sd, F_GETFL);
    if (flags < 0)
        std::puts("fcntl get failed.");
    else
        fcntl(sd, F_SETFL, flags | O_NONBLOCK);
}

}  // namespace vor::client
