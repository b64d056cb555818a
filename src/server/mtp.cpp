#include "server/mtp.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <new>

namespace vor {

namespace {

constexpr u64 max_bfz = 65536;           // bytes for one read or write
constexpr int longest_silence = 10'000;  // ms in which a client must take a byte of its reply
constexpr int last_wait = 1000;          // ms for all of it, when the server ends

// The thread counts of the queues of a mode. No mode works without a thread.
std::vector<u32> queues_of(int mode, u32 threads) {
    switch (mode) {
        case 2:
        case 3:
            return std::vector<u32>(std::clamp(threads, 1u, mtp::max_slots), 1);
        case 4:
            return {std::max<u32>(static_cast<u16>(threads), 1)};
        default:
            return {};
    }
}

}  // namespace

// False, with errno, when the client is gone or doesn't read.
bool mtp::send_all(int socket, const xstring& data) const {
    using clock = std::chrono::steady_clock;
    clock::time_point end = clock::time_point::max();
    int silence = 0;
    for (u64 sent = 0; sent < data.length;) {
        const u64 length = std::min(data.length - sent, max_bfz);
        const ssize_t took = ::send(socket, data.data + sent, length, MSG_NOSIGNAL);
        if (took >= 0) {
            sent += static_cast<u64>(took);
            silence = 0;
        } else if (errno == EAGAIN && silence < longest_silence) {
            if (ending) {
                end = std::min(end, clock::now() + std::chrono::milliseconds(last_wait));
                if (clock::now() >= end) silence = longest_silence;
            }
            // A slow reader makes less room than poll asks for: try again from time to time.
            constexpr int step = 100;
            pollfd room{socket, POLLOUT, 0};
            if (::poll(&room, 1, step) == 0) silence += step;
        } else if (errno != EINTR) {
            if (errno == EAGAIN) errno = ETIMEDOUT;
            return false;
        }
    }
    return true;
}

mtp::mtp(int mode, u32 threads, int epfd) : mode(mode), epfd(epfd), slots(max_slots) {
    for (const u32 count : queues_of(mode, threads)) {
        queues.push_back(std::make_unique<conpar::qtp>(count));
        if (!queues.back()->is_running()) break;
    }
}

bool mtp::is_running() const {
    return queues.empty() || queues.back()->is_running();
}

// The sockets are closed last: a request that still runs may open files, which must not get their
// numbers.
mtp::~mtp() {
    ending = true;
    queues.clear();
    for (const auto& s : slots) {
        if (s) close_sid(s->peer);
    }
}

slot& mtp::add_slot(std::unique_ptr<slot> s) {
    return *(slots[s->peer.sid] = std::move(s));
}

void mtp::cp(u32 sid) {
    slot* s = slot_of(sid);
    if (!s) {
        std::printf("there is not cope chain from sd=%d.\n", static_cast<int>(sid));
        return;
    }
    if (sid >= sockets()) {
        std::printf("id = %d more than max. will return!\n", static_cast<int>(sid));
        return;
    }
    if (s->busy.exchange(true)) return watch_again(*s);  // the worker is just about to let go
    if (!s->peer.open) {
        s->busy = false;
        return;
    }
    const auto work_on = [this, s] {
        work(*s);
        watch_again(*s);
        s->busy = false;
    };
    if (queues.empty()) return work_on();
    try {
        queues[sid % queues.size()]->commit(work_on);
    } catch (const std::bad_alloc&) {  // a later call may have room in the queue
        watch_again(*s);
        s->busy = false;
    }
}

void mtp::watch_again(const slot& s) const {
    if (epfd < 0 || !s.peer.open) return;
    epoll_event event = {};
    event.events = one_request;
    event.data.fd = static_cast<int>(s.peer.sid);
    ::epoll_ctl(epfd, EPOLL_CTL_MOD, event.data.fd, &event);
}

void mtp::work(slot& s) {
    char piece[max_bfz];
    const ssize_t got = ::read(static_cast<int>(s.peer.sid), piece, sizeof piece);
    if (got < 0 && errno == EAGAIN) return;
    if (got <= 0) return hang_up(s);
    if (ending) return;
    try {
        xstring data(piece, static_cast<u64>(got));
        answer(s, data);
    } catch (const std::bad_alloc&) {  // a request can have any length
        std::puts("a request doesn't fit into the memory.");
        hang_up(s);
    }
}

void mtp::answer(slot& s, xstring& data) {
    const flow request = s.in->push(data);
    if (request == flow::more) return;
    s.in->clear();
    if (request == flow::failed) return;
    flow reply;
    do {
        reply = s.out->push(data);
        if (reply == flow::failed) return;
        if (!send_all(static_cast<int>(s.peer.sid), data)) {
            std::printf("send error %s\n", std::strerror(errno));
            return hang_up(s);
        }
    } while (reply == flow::more);
    s.out->clear();
}

void mtp::hang_up(slot& s) {
    s.in->clear();
    s.out->clear();
    s.in->close();
    close_sid(s.peer);
}

}  // namespace vor
