#include "server/sip.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>

namespace vor {

// The line comes first: once the socket is closed, the next connection can have its number.
//
// Recent kernels keep a socket that an epoll_wait in another thread is just looking at, until that
// call returns; without shutdown the client would wait as long.
void close_sid(sip& peer) {
    const int sid = static_cast<int>(peer.sid);
    std::printf("close sid= %d\n", sid);
    if (!peer.open.exchange(false)) return;
    ::shutdown(sid, SHUT_RDWR);
    ::close(sid);
}

}  // namespace vor
