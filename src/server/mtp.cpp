#include "server/mtp.h"

#include <linux/sockios.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <new>
#include <thread>

namespace vor {

namespace {

constexpr u64 max_bfz = 65536;  // bytes for one read or write
constexpr std::chrono::seconds last_patience(1);

// The thread count of each of a mode's queues, at least 1.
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

// Bytes of the reply that have arrived, without those still in the kernel's buffer.
i64 taken_of(const slot& s) {
    int kept = 0;
    ::ioctl(static_cast<int>(s.peer.sid), SIOCOUTQ, &kept);
    return static_cast<i64>(s.reply.sent) - kept;
}

}  // namespace

mtp::mtp(int mode, u32 threads, int epfd, clock::duration patience)
    : mode(mode), epfd(epfd), patience(patience), slots(max_slots) {
    for (const u32 count : queues_of(mode, threads)) {
        queues.push_back(std::make_unique<conpar::qtp>(count));
        if (!queues.back()->is_running()) break;
    }
}

bool mtp::is_running() const {
    return queues.empty() || queues.back()->is_running();
}

mtp::~mtp() {
    queues.clear();
    for (const auto& s : slots) {
        if (!s || !s->peer.open) continue;
        close_sid(s->peer);
        ::close(static_cast<int>(s->peer.sid));
    }
}

// ---- Owning a slot

slot& mtp::add_slot(std::unique_ptr<slot> s) {
    return *(slots[s->peer.sid] = std::move(s));
}

void mtp::connect(slot& s, xstring ip) {
    while (!take(s)) std::this_thread::yield();  // for an event of the previous connection
    s.peer.ip.swap(ip);
    s.peer.since = clock::now();
    s.peer.open = true;
    epoll_event none = {};
    if (epfd >= 0 && ::epoll_ctl(epfd, EPOLL_CTL_ADD, static_cast<int>(s.peer.sid), &none) != 0)
        hang_up(s);
    let_go(s);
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
    call(*s);
}

void mtp::call(slot& s) {
    if (s.calls.fetch_add(1) > 0) return;
    if (!s.peer.open) return give_back(s);
    const auto work_on = [this, &s] {
        work(s);
        let_go(s);
    };
    if (queues.empty()) return work_on();
    try {
        queues[s.peer.sid % queues.size()]->add(work_on);
    } catch (const std::bad_alloc&) {  // the next event may find room in the queue
        let_go(s);
    }
}

bool mtp::take(slot& s) {
    u32 none = 0;
    return s.calls.compare_exchange_strong(none, 1);
}

void mtp::give_back(slot& s) {
    if (s.calls.exchange(0) > 1 && s.peer.open) call(s);
}

void mtp::let_go(slot& s) {
    const int number = static_cast<int>(s.peer.sid);
    if (!s.peer.open) {
        s.calls = 0;
        ::close(number);
        return;
    }
    if (epfd >= 0) {
        epoll_event next = {};
        next.events = EPOLLONESHOT | (s.reply.piece.length ? EPOLLOUT : EPOLLIN);
        next.data.fd = number;
        ::epoll_ctl(epfd, EPOLL_CTL_MOD, number, &next);
    }
    give_back(s);
}

// ---- Requests and replies

void mtp::work(slot& s) {
    if (s.reply.piece.length) return send(s);
    char piece[max_bfz];
    const ssize_t got = ::read(static_cast<int>(s.peer.sid), piece, sizeof piece);
    if (got < 0 && errno == EAGAIN && !ending) return;
    if (got <= 0) return hang_up(s);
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
    s.reply.piece = std::move(data);
    if (next_piece(s)) send(s);
}

// False: there is nothing more to send.
bool mtp::next_piece(slot& s) {
    const flow next = s.out->push(s.reply.piece);
    s.reply.sent = 0;
    s.reply.since = {};
    s.reply.last = next == flow::done;
    if (next == flow::failed) s.reply.piece = {};
    return next != flow::failed;
}

void mtp::send(slot& s) const {
    auto& [piece, sent, last, taken, since] = s.reply;
    do {
        while (sent < piece.length) {
            const u64 length = std::min(piece.length - sent, max_bfz);
            const ssize_t took =
                ::send(static_cast<int>(s.peer.sid), piece.data + sent, length, MSG_NOSIGNAL);
            if (took >= 0) {
                sent += static_cast<u64>(took);
            } else if (errno == EAGAIN) {
                return;
            } else if (errno != EINTR) {
                std::printf("send error %s\n", std::strerror(errno));
                return hang_up(s);
            }
        }
    } while (!last && next_piece(s));
    s.out->clear();
    piece = {};
    if (ending) hang_up(s);
}

void mtp::hang_up(slot& s) {
    s.in->clear();
    s.out->clear();
    s.in->close();
    s.reply.piece = {};
    close_sid(s.peer);
}

// ---- Connections that are ended

void mtp::cut_off() {
    const clock::time_point now = clock::now();
    for (const auto& s : slots) {
        if (!s || !take(*s)) continue;
        auto& reply = s->reply;
        if (!s->peer.open || reply.piece.length == 0) {
            give_back(*s);
            continue;
        }
        const i64 taken = taken_of(*s);
        const bool first_look = reply.since == clock::time_point();
        if (first_look || (taken != reply.taken && !ending)) {
            reply.taken = taken;
            reply.since = now;
        }
        if (now - reply.since < (ending ? last_patience : patience)) {
            give_back(*s);
            continue;
        }
        std::printf("send error %s\n", std::strerror(ETIMEDOUT));
        hang_up(*s);
        let_go(*s);
    }
}

bool mtp::end_stranger() {
    slot* oldest = nullptr;
    for (const auto& s : slots) {
        if (!s || !s->peer.open || s->peer.logged_in || s->calls) continue;
        if (!oldest || s->peer.since < oldest->peer.since) oldest = s.get();
    }
    if (!oldest || !take(*oldest)) return false;
    hang_up(*oldest);
    let_go(*oldest);
    return true;
}

bool mtp::end() {
    ending = true;
    bool over = true;
    for (const auto& s : slots) {
        if (!s || (!s->calls && !s->peer.open)) continue;
        over = false;
        if (!s->calls) call(*s);
    }
    cut_off();
    return over;
}

}  // namespace vor
