#include "client/tools/socket.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "client/connection.h"

using namespace vor;

namespace {

TEST(socket, options_are_printed) {
    int sd = client::open_socket(65536);
    testing::internal::CaptureStdout();
    client::sockopt_info(sd);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "reuse = 1\nbroacast = 0\nlinger = 0\nrcvbuf = 131072\nsndbuf = 131072\n"
              "rcvlowat = 1\nsndlowat = 1\nrcvtimeo = 0\nsndtimeo = 0\nbsdcompat = 0\n"
              "keepalive = 1\nttl = 128\n");
    client::close_socket(sd);
}

// Once in thousands of times, a socket gets the port that it connects to.
TEST(socket, is_not_connected_with_itself) {
    for (const char* address : {"127.0.0.1", "0.0.0.0"}) {
        SCOPED_TRACE(address);
        sockaddr_in own = {};
        own.sin_family = AF_INET;
        socklen_t length = sizeof own;
        int sd = client::open_socket(65536), server = socket(AF_INET, SOCK_STREAM, 0);
        ASSERT_EQ(bind(sd, reinterpret_cast<sockaddr*>(&own), length), 0);
        getsockname(sd, reinterpret_cast<sockaddr*>(&own), &length);
        EXPECT_FALSE(client::connect_to(sd, address, ntohs(own.sin_port)));
        EXPECT_EQ(errno, ECONNREFUSED);
        client::close_socket(sd);
        EXPECT_EQ(bind(server, reinterpret_cast<sockaddr*>(&own), length), 0);
        close(server);
    }
}

TEST(socket, lost_peers_are_reported) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    client::set_noblock_mode(ends[0]);
    char byte;
    EXPECT_EQ(read(ends[0], &byte, 1), -1);
    EXPECT_EQ(client::write_cp(ends[0], "x"), 0);
    close(ends[1]);
    testing::internal::CaptureStdout();
    EXPECT_EQ(client::write_cp(ends[0], "x"), -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "send error Broken pipe\n");
    close(ends[0]);
}

#ifndef __SANITIZE_ADDRESS__  // it would end the program
TEST(socket, login_that_exceeds_the_memory_is_an_error) {
    EXPECT_EQ(client::log_in(-1, {}, {"", u64{1} << 62}, ""), client::login::not_sent);
    EXPECT_EQ(errno, ENOMEM);
}
#endif

}  // namespace
