// The dispatcher: gives every socket that has something to read to a thread, which handles it.
//
//   a connection's life
//     accept       event thread: its socket's number gets a slot
//     request      event thread: cp(sid) queues the slot
//                  worker: read, input chain, output chain, write, wait for the next event
//     end          worker: the client has left, or a filter has ended it; the slot stays
//
//   slot of a socket number
//     peer         who is connected; whether anybody is
//     in, out      the filter chains, made for the number's first connection and used by all later
//                  ones
//     busy         a worker has it or will have it
//
//   mode   threads              a socket's requests run on
//   1      none                 the event thread
//   2      n, a queue for each  thread sid; greater numbers aren't served
//   3      n, a queue for each  thread sid % n
//   4      n, one queue         any of them
//
// A slot that is busy or not open is left alone. So one thread at a time handles a socket, its
// bytes stay in order, and a number that now belongs to a database file isn't read from. For the
// same reason a worker lets go of a slot only after it has closed the socket.

#pragma once

#include <sys/epoll.h>

#include <memory>
#include <vector>

#include "server/filter_chain.h"
#include "server/qtp.h"
#include "server/sip.h"

namespace vor {

struct slot {
    sip peer;
    std::unique_ptr<in_filter_chain> in;
    std::unique_ptr<out_filter_chain> out;
    std::atomic<bool> busy = false;
};

class mtp {
public:
    static constexpr u32 max_slots = 65535;

    // Connections are watched for one event at a time: the worker asks for the next one when it has
    // answered. Otherwise a client that sends ahead, or leaves, keeps the event thread turning.
    static constexpr u32 one_request = EPOLLIN | EPOLLONESHOT;

    // epfd: the event set of the connections; none when the caller asks again by himself.
    mtp(int mode, u32 threads, int epfd = -1);
    // Ends all connections, after the requests that are being handled.
    ~mtp();

    // False: there are too few threads in the system.
    bool is_running() const;

    // Socket numbers from here on aren't served.
    u32 sockets() const { return mode == 2 ? static_cast<u32>(queues.size()) : max_slots; }

    // Null when the number never had a connection.
    slot* slot_of(u32 sid) const { return sid < max_slots ? slots[sid].get() : nullptr; }
    slot& add_slot(std::unique_ptr<slot> s);  // its sid is below max_slots

    // Handles what a socket has received, or leaves it for a later call. One thread calls this.
    void cp(u32 sid);

private:
    void work(slot& s);                   // one read and all that follows from it
    void answer(slot& s, xstring& data);  // data: what was read
    void watch_again(const slot& s) const;
    bool send_all(int socket, const xstring& data) const;
    static void hang_up(slot& s);

    const int mode;
    const int epfd;
    std::atomic<bool> ending = false;  // no further request begins
    std::vector<std::unique_ptr<slot>> slots;
    std::vector<std::unique_ptr<conpar::qtp>> queues;
};

}  // namespace vor
