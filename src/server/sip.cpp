#include "server/sip.h"

#include <cstdio>

namespace vor {

void close_sid(sip& peer) {
    std::printf("close sid= %d\n", static_cast<int>(peer.sid));
    peer.logged_in = false;
    peer.open = false;
}

}  // namespace vor
