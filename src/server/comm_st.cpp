#include "server/comm_st.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>

#include "algorithm/str.h"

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

namespace vor::comm_st {

xstring hex_mode::as_str() const {
    char text[64];
    const int length = std::snprintf(text, sizeof text, "%d:%d:%d:%d:%d", first != 0, group, factor,
                                     gap, second != 0);
    return {text, static_cast<u64>(length)};
}

void hex_mode::hex_mode_str(xstring& data, const u16& group, const u16& factor, const u16& gap,
                            const u16& text_gap, bool text) {
    algorithm::str::hex_mode_str(data, group, factor, gap, text_gap, text);
}

}  // namespace vor::comm_st
