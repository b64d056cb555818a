#include "server/sip.h"

#include <sys/socket.h>

#include <cstdio>

namespace vor {

void close_sid(sip& peer) {
    const int sid = static_cast<int>(peer.sid);
    std::printf("close sid= %d\n", sid);
    peer.logged_in = false;
    if (peer.open.exchange(false)) ::shutdown(sid, SHUT_RDWR);
}

}  // namespace vor
