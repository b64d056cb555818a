#include "server/login_limiter.h"

#include <gtest/gtest.h>

using namespace vor;
using namespace std::chrono_literals;

namespace {

login_limiter::clock::time_point now{};

login_limiter::clock::time_point test_clock() {
    return now;
}

// Fails until the address is banned; returns how often.
int failures_to_ban(login_limiter& limiter, const char* address) {
    int count = 1;
    while (limiter.limit_try_times(address)) ++count;
    return count;
}

TEST(login_limiter, bans_for_longer_each_time) {
    login_limiter limiter(test_clock);
    const struct {
        int failures;
        std::chrono::seconds ban;
    } levels[] = {{30, 60s}, {20, 1800s}, {5, 15 * 24h}};
    for (const auto& level : levels) {
        SCOPED_TRACE(level.failures);
        EXPECT_FALSE(limiter.is_baned("1.2.3.4"));
        EXPECT_EQ(failures_to_ban(limiter, "1.2.3.4"), level.failures);
        now += level.ban - 1ns;
        EXPECT_TRUE(limiter.is_baned("1.2.3.4"));
        now += 1ns;
        EXPECT_FALSE(limiter.is_baned("1.2.3.4"));
    }
    EXPECT_EQ(failures_to_ban(limiter, "1.2.3.4"), 3);
    now += 24h * 365 * 50;
    EXPECT_TRUE(limiter.is_baned("1.2.3.4"));
    EXPECT_FALSE(limiter.is_baned("1.2.3.5"));
}

TEST(login_limiter, success_clears_the_count_and_the_level) {
    login_limiter limiter(test_clock);
    for (int i = 0; i < 29; ++i) EXPECT_TRUE(limiter.limit_try_times("a"));
    limiter.reset_limit_try_times("a");
    EXPECT_EQ(failures_to_ban(limiter, "a"), 30);
    limiter.reset_limit_try_times("a");
    EXPECT_EQ(failures_to_ban(limiter, "a"), 30);
}

}  // namespace
