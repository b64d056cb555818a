#include "server/tools/save_quit.h"

#include <gtest/gtest.h>

#include <csignal>

namespace {

TEST(save_quit, ends_with_status_0) {
    const auto end = [] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        std::signal(SIGABRT, vor::save_quit);
        std::abort();
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "exit by signal = 6\n");
}

}  // namespace
