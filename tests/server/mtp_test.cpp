// The dispatcher with chains that only record what reaches them.

#include "server/mtp.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>
#include <thread>

using namespace vor;

namespace {

constexpr u32 threads = 100;  // enough for mode 2, where it bounds the socket numbers

// The bytes of a socket come in as 0, 1, 2 ... and are sent back.
struct counting : proto_cp {
    explicit counting(std::atomic<int>& faults) : faults(faults) {}
    bool cp(xstring& data) override {
        for (u64 i = 0; i < data.length; ++i) faults += static_cast<u8>(data.data[i]) != next++;
        return true;
    }
    std::atomic<int>& faults;
    u8 next = 0;
};

// Waits until go_on is ready.
struct waiting : proto_cp {
    explicit waiting(std::promise<void>& began, std::future<void>& go_on)
        : began(began), go_on(go_on) {}
    bool cp(xstring&) override {
        began.set_value();
        go_on.wait();
        return true;
    }
    std::promise<void>& began;
    std::future<void>& go_on;
};

struct connection {
    u32 sid;
    int client;
};

connection connect(mtp& dispatcher, std::unique_ptr<proto_cp> processor) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    auto s = std::make_unique<slot>();
    s->peer.sid = static_cast<u32>(ends[0]);
    s->in = std::make_unique<in_filter_chain>(true, false, std::make_unique<inmerge_filter>(),
                                              std::move(processor), std::make_unique<decoder>());
    s->out = std::make_unique<out_filter_chain>(true, false, std::make_unique<outmerge_filter>(),
                                                std::make_unique<encoder>());
    s->peer.open = true;
    dispatcher.add_slot(std::move(s));
    return {static_cast<u32>(ends[0]), ends[1]};
}

class dispatcher : public testing::TestWithParam<int> {};

TEST_P(dispatcher, keeps_the_order_of_each_socket) {
    constexpr int clients = 12, bytes = 2000;
    std::atomic<int> faults = 0, left = clients;
    mtp all(GetParam(), threads);
    ASSERT_TRUE(all.is_running());
    std::vector<std::thread> peers;
    std::vector<u32> sids;
    for (int i = 0; i < clients; ++i) {
        const auto [sid, client] = connect(all, std::make_unique<counting>(faults));
        sids.push_back(sid);
        peers.emplace_back([client = client, &faults, &left] {
            char back[100];  // sent ahead before their replies are read
            for (int n = 0; n < bytes; ++n) {
                const char byte = static_cast<char>(n);
                faults += write(client, &byte, 1) != 1;
                if ((n + 1) % sizeof back) continue;
                for (u64 got = 0; got < sizeof back;)
                    got += static_cast<u64>(read(client, back, sizeof back - got));
            }
            close(client);
            --left;
        });
    }
    // Treats all of them as readable, again and again, as a crowded event loop would.
    while (left) {
        for (const u32 sid : sids) all.cp(sid);
    }
    for (std::thread& peer : peers) peer.join();
    EXPECT_EQ(faults, 0);
}

class workers : public testing::TestWithParam<int> {};

TEST_P(workers, end_after_the_requests_that_were_sent) {
    std::promise<void> began, end;
    std::future<void> go_on = end.get_future();
    std::atomic<int> faults = 0;
    mtp all(GetParam(), threads);
    const connection busy = connect(all, std::make_unique<waiting>(began, go_on));
    const connection next = connect(all, std::make_unique<counting>(faults));
    const connection idle = connect(all, std::make_unique<counting>(faults));
    ASSERT_EQ(write(busy.client, "x", 1), 1);
    all.cp(busy.sid);
    began.get_future().wait();
    ASSERT_EQ(write(next.client, "\0", 1), 1);
    EXPECT_FALSE(all.end());
    end.set_value();
    while (!all.end()) std::this_thread::yield();
    char back[2];
    for (const connection& c : {busy, next}) {
        EXPECT_EQ(read(c.client, back, 2), 1);  // its reply, then the end
    }
    for (const connection& c : {busy, next, idle}) {
        EXPECT_EQ(read(c.client, back, 2), 0);
        close(c.client);
    }
    EXPECT_EQ(faults, 0);
}

INSTANTIATE_TEST_SUITE_P(mode, dispatcher, testing::Values(1, 2, 3, 4));
INSTANTIATE_TEST_SUITE_P(mode, workers, testing::Values(2, 3, 4));

// Sends a long reply to every byte.
struct talkative : proto_cp {
    static constexpr u64 length = 10'000'000;
    bool cp(xstring& data) override {
        data = xstring(length, 'x');
        return true;
    }
};

TEST_P(dispatcher, waits_for_no_slow_reader) {
    mtp all(GetParam(), threads, -1, std::chrono::milliseconds(50));
    const connection slow = connect(all, std::make_unique<talkative>());
    const connection silent = connect(all, std::make_unique<talkative>());
    for (const connection& c : {slow, silent}) {
        ASSERT_EQ(write(c.client, "?", 1), 1);
        all.cp(c.sid);
    }
    std::vector<char> room(talkative::length / 100);
    u64 taken = 0;
    while (taken < talkative::length || all.slot_of(silent.sid)->peer.open) {
        if (taken < talkative::length) {
            const ssize_t got = recv(slow.client, room.data(), room.size(), MSG_DONTWAIT);
            taken += got > 0 ? static_cast<u64>(got) : 0;
        }
        all.cp(slow.sid);
        all.cut_off();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_TRUE(all.slot_of(slow.sid)->peer.open);
    close(slow.client);
    close(silent.client);
}

TEST(mtp, closed_sockets_are_left_alone) {
    std::atomic<int> faults = 0;
    mtp all(1, 0);
    const auto [sid, client] = connect(all, std::make_unique<counting>(faults));
    ASSERT_EQ(write(client, "?", 1), 1);
    all.slot_of(sid)->peer.open = false;
    all.cp(sid);
    EXPECT_EQ(faults, 0);
    all.slot_of(sid)->peer.open = true;
    all.cp(sid);
    EXPECT_EQ(faults, 1);
    close(client);
}

}  // namespace
