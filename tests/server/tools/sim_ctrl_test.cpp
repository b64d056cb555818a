#include "server/tools/sim_ctrl.h"

#include <gtest/gtest.h>

#include <limits>
#include <thread>

using namespace vor;

namespace {

constexpr u64 ms = 1'000'000;
constexpr double none = std::numeric_limits<double>::quiet_NaN();

TEST(state_ctrl, allowed_actions) {
    state_ctrl s;
    s.pause();
    s.conte();
    EXPECT_TRUE(s.stoped());
    s.start();
    s.conte();
    EXPECT_TRUE(s.running());
    EXPECT_FALSE(s.can_do(state_ctrl::act::start));
    s.pause();
    EXPECT_TRUE(s.paused());
    EXPECT_TRUE(s.can_do(state_ctrl::act::start));
    s.conte();
    EXPECT_TRUE(s.running());
    s.stop();
    EXPECT_TRUE(s.stoped());
}

TEST(time_line, counts_what_was_read) {
    time_line line;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    const u64 first = line.ens(), second = line.ens();
    EXPECT_GE(first, 2 * ms);
    EXPECT_LT(second, first);
    EXPECT_EQ(line.tns(), first + second);
    line.skip(first);
    EXPECT_EQ(line.tns(), second);
}

TEST(sim_ctrl, speed_curve_gives_the_waiting_time) {
    const struct {
        const char* name;
        void (*set)(sim_ctrl&);
        i64 wait;
    } cases[] = {
        {"normal", [](sim_ctrl&) {}, 50},
        {"faster", [](sim_ctrl& c) { c.acc(2); }, 25},
        {"slower", [](sim_ctrl& c) { c.dec(2); }, 100},
        {"normal again", [](sim_ctrl& c) { c.acc(5), c.normal(); }, 50},
        {"divided by 0", [](sim_ctrl& c) { c.acc(0); }, 0},
        {"no number", [](sim_ctrl& c) { c.dec(none); }, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        sim_ctrl run(10, 0, 50 * ms, false, false);
        run.start();
        c.set(run);
        i64 wait = -1;
        EXPECT_TRUE(run.to_next(wait));
        EXPECT_NEAR(static_cast<double>(wait), static_cast<double>(c.wait) * ms, 1);
    }
    sim_ctrl run(10, 0, 50 * ms, false, false);
    run.dec(1e300);
    i64 wait = 0;
    run.to_next(wait);
    EXPECT_GT(wait, i64{1} << 62);
}

TEST(sim_ctrl, ends_one_step_after_its_last) {
    for (const bool loop : {false, true}) {
        sim_ctrl run(1, 0, ms, false, loop);
        EXPECT_TRUE(run.end());
        run.start();
        i64 wait;
        EXPECT_FALSE(run.end());
        EXPECT_TRUE(run.to_next(wait));
        EXPECT_EQ(run.end(), !loop);
        EXPECT_EQ(run.pp(), 1);
        EXPECT_TRUE(run.to_next(wait));
        EXPECT_EQ(run.p(), 2 * ms);
        EXPECT_EQ(run.to_next(wait), loop);
        EXPECT_EQ(run.p(), loop ? ms : 2 * ms);
    }
}

TEST(sim_ctrl, positions_outside_the_run_are_refused) {
    const struct {
        double fraction;
        bool reached;
        u64 at;
    } cases[] = {{0, true, 0},   {0.5, true, 500}, {1, true, 1000},  {1.01, false, 7},
                 {-1, false, 7}, {none, false, 7}, {1e300, false, 7}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.fraction);
        sim_ctrl run(~u64{0}, 1000, 100, true, false);
        bool pending = false;
        i64 wait = 0;
        EXPECT_TRUE(run.goto_p(7, pending, wait));
        EXPECT_EQ(run.goto_pp(c.fraction, pending, wait), c.reached);
        EXPECT_EQ(run.p(), c.at);
        EXPECT_FALSE(run.goto_step(~u64{0} / 50, pending, wait));
        EXPECT_FALSE(pending);
    }
}

TEST(sim_ctrl, goes_step_by_step_without_jumps) {
    sim_ctrl run(10, 0, ms, false, false);
    run.start();
    bool pending = false;
    i64 wait = 0;
    EXPECT_FALSE(run.goto_step(2, pending, wait));
    EXPECT_TRUE(pending);
    EXPECT_EQ(wait, 1);
    EXPECT_TRUE(run.goto_step(2, pending, wait));
    EXPECT_TRUE(run.goto_pp(0.3, pending, wait));
}

}  // namespace
