#include "client/tools/socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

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

}  // namespace
