#include "client/connection.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <new>

#include "db/wire.h"

namespace vor::client {

namespace {

// Whether to repeat a failed call: a signal may have interrupted it, and callers of the library may
// have made the socket non-blocking. On a blocking one, EAGAIN means that their time limit is over.
bool again(int sd, short event) {
    if (errno == EINTR) return true;
    if (errno != EAGAIN || !(fcntl(sd, F_GETFL) & O_NONBLOCK)) return false;
    pollfd ready{sd, event, 0};
    return poll(&ready, 1, -1) >= 0 || errno == EINTR;
}

// When no server listens, the system may give this socket the server's port: it is connected to
// itself then, and would keep the server from starting again.
bool meets_itself(int sd) {
    sockaddr_in own = {}, peer = {};
    socklen_t length = sizeof own;
    return getsockname(sd, reinterpret_cast<sockaddr*>(&own), &length) == 0 &&
           getpeername(sd, reinterpret_cast<sockaddr*>(&peer), &length) == 0 &&
           own.sin_port == peer.sin_port && own.sin_addr.s_addr == peer.sin_addr.s_addr;
}

}  // namespace

int open_socket(int room) {
    const struct {
        int level, option, value;
        const char* name;
    } options[] = {
        {IPPROTO_TCP, TCP_NODELAY, 1, "tcp_nodelay"}, {SOL_SOCKET, SO_REUSEPORT, 1, "reuseport"},
        {SOL_SOCKET, SO_REUSEADDR, 1, "reuseaddr"},   {SOL_SOCKET, SO_BROADCAST, 0, "broacast"},
        {SOL_SOCKET, SO_RCVBUF, room, "rcvbuf"},      {SOL_SOCKET, SO_SNDBUF, room, "sndbuf"},
        {SOL_SOCKET, SO_RCVLOWAT, 1, "rcvlowat"},     {SOL_SOCKET, SO_BSDCOMPAT, 1, "bsdcompat"},
        {SOL_SOCKET, SO_KEEPALIVE, 1, "keepalive"},   {IPPROTO_IP, IP_TTL, 128, "ttl"},
    };
    const int sd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (sd < 0) return sd;
    for (const auto& o : options)
        if (setsockopt(sd, o.level, o.option, &o.value, sizeof o.value) < 0)
            std::printf("setsockopt %s with error info %s!\n", o.name, std::strerror(errno));
    return sd;
}

void close_socket(int& sd) {
    if (sd != -1) close(sd);
    sd = -1;
}

bool connect_to(int sd, const char* address, u16 port) {
    if (sd < 0) return false;  // errno says why there is no socket
    sockaddr_in server = {};
    server.sin_family = AF_INET;
    server.sin_port = htons(port);
    // inet_addr would accept a lone port as an address.
    if (inet_pton(AF_INET, address, &server.sin_addr) != 1) {
        std::printf("'%s' is not an IPv4 address such as 127.0.0.1.\n", address);
        errno = EINVAL;
        return false;
    }
    int result;
    do {
        result = connect(sd, reinterpret_cast<sockaddr*>(&server), sizeof server);
    } while (result < 0 && errno == EINTR);  // the second call waits for the first one's end
    if (result != 0 || !meets_itself(sd)) return result == 0;
    const sockaddr nobody = {AF_UNSPEC, {}};
    connect(sd, &nobody, sizeof nobody);  // releases the port
    errno = ECONNREFUSED;
    return false;
}

bool send_all(int sd, const xstring_view& frame) {
    for (u64 sent = 0; sent < frame.length;) {
        // Report a lost server as an error: SIGPIPE would end the program that uses the library.
        const ssize_t n = send(sd, frame.data + sent, frame.length - sent, MSG_NOSIGNAL);
        if (n >= 0)
            sent += n;
        else if (!again(sd, POLLOUT))
            return false;
    }
    return true;
}

received receive(int sd, std::span<char> buffer, xstring& reply) {
    reply.resize(0);
    while (wire::state_of(reply) == wire::state::incomplete) {
        errno = 0;  // a closed connection sets none: don't report an old one
        const ssize_t n = recv(sd, buffer.data(), buffer.size(), 0);
        if (n == 0) return received::closed;
        if (n > 0)
            reply.append(buffer.data(), n);
        else if (!again(sd, POLLIN))
            return received::error;
    }
    return wire::state_of(reply) == wire::state::close ? received::closed : received::reply;
}

login log_in(int sd, std::span<char> buffer, const xstring_view& user,
             const xstring_view& password) try {
    if (!send_all(sd, wire::login_frame(user, password))) return login::not_sent;
    xstring reply;
    const received result = receive(sd, buffer, reply);
    if (reply.length == 0) return login::no_reply;
    if (result != received::reply || wire::payload_of(reply).length == 0)
        return login::malformed_reply;
    return wire::is_done(wire::payload_of(reply)) ? login::accepted : login::refused;
} catch (const std::bad_alloc&) {  // an exception would end a C program
    errno = ENOMEM;
    return login::not_sent;
}

}  // namespace vor::client
