// mtp: the dispatcher. It hands every socket that has an event to a thread.
//
//   a connection's life
//     accept       event thread: connect(sid), its socket's number gets a slot
//     request      event thread: cp(sid) ("cope with it") queues the slot
//                  worker: read, input chain, output chain, send
//     slow reader  worker: sends what there is room for and releases the slot; the rest follows
//                  when there is room again, so no thread waits for a client that doesn't read
//     end          worker: the client has left, or a filter closed the connection; the slot stays
//
//   slot of a socket number
//     peer         the client, and whether one is connected
//     in, out      the filter chains, made for the number's first connection and kept for all
//                  later ones
//     reply        what is being sent
//     calls        0: the slot is free. The thread that raises it to 1 owns the slot, until it
//                  releases it or hands it to a worker: one thread at a time handles a socket, and
//                  its bytes stay in order. Above 1: events have come meanwhile
//
//   mode   threads              a socket's requests run on
//   1      none                 the event thread
//   2      n, a queue for each  thread sid; greater numbers aren't served
//   3      n, a queue for each  thread sid % n
//   4      n, one queue         any of them
//
// The event set reports a socket once; the slot's owner then asks for the next event, so a client
// that sends ahead doesn't keep the event thread busy. A closed socket's number goes to the next
// file that is opened, perhaps one of the database: no thread may still use it, so the socket is
// closed last.

#pragma once

#include <chrono>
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

    struct {
        xstring piece;  // empty: nothing is being sent
        u64 sent = 0;   // of it
        bool last = true;

        // Bytes that the client had received at the last look, and since when that hasn't changed.
        i64 taken = 0;
        std::chrono::steady_clock::time_point since;
    } reply;

    std::atomic<u32> calls = 0;
};

// Only the event thread calls its operations.
class mtp {
public:
    using clock = std::chrono::steady_clock;
    static constexpr u32 max_slots = 65535;

    // epfd: the event set that connections are added to; without one, the caller must know when to
    // call cp. patience: how long a client may receive nothing of its reply. After a network
    // outage, the kernel may take as long again to resume sending.
    mtp(int mode, u32 threads, int epfd = -1, clock::duration patience = std::chrono::minutes(1));
    // Waits for the requests that are being handled; those still queued are discarded.
    ~mtp();

    // False: there are too few threads in the system.
    bool is_running() const;

    // Socket numbers from this one on aren't served.
    u32 sockets() const { return mode == 2 ? static_cast<u32>(queues.size()) : max_slots; }

    // Null when the number never had a connection.
    slot* slot_of(u32 sid) const { return sid < max_slots ? slots[sid].get() : nullptr; }
    slot& add_slot(std::unique_ptr<slot> s);  // its sid is below max_slots

    // Begins a connection on the slot's socket.
    void connect(slot& s, xstring ip);

    // Handles an event on a socket: now, or when the thread that owns its slot is done.
    void cp(u32 sid);

    // Ends the connections whose clients have received nothing of their reply for too long. Call it
    // from time to time.
    void cut_off();

    // Ends the oldest connection that hasn't logged in. False: there is none.
    bool end_stranger();

    // Ends all connections, each after the request that it has sent and the reply, which the client
    // has a second to receive. Call it until it returns true.
    bool end();

private:
    void work(slot& s);                   // one event and all that follows from it
    void answer(slot& s, xstring& data);  // data: what was read
    static bool next_piece(slot& s);
    void send(slot& s) const;
    static void hang_up(slot& s);

    void call(slot& s);
    static bool take(slot& s);
    void give_back(slot& s);  // releases it as it is
    void let_go(slot& s);     // asks for its next event, or closes its socket, and releases it

    const int mode;
    const int epfd;
    const clock::duration patience;
    std::atomic<bool> ending = false;
    std::vector<std::unique_ptr<slot>> slots;
    std::vector<std::unique_ptr<conpar::qtp>> queues;
};

}  // namespace vor
