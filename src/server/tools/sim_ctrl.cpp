#include "server/tools/sim_ctrl.h"

#include <algorithm>
#include <cmath>

namespace vor {

namespace {

// A speed curve can yield any number, and NaN.
i64 to_wait(double ns) {
    if (std::isnan(ns)) return 0;
    return static_cast<i64>(std::clamp(ns, -0x1p63, 0x1p63 - 1024));
}

u64 product(u64 a, u64 b) {
    u64 result;
    return __builtin_mul_overflow(a, b, &result) ? ~u64{0} : result;
}

}  // namespace

sim_ctrl::sim_ctrl(const u64& step_limit, const u64& duration_limit, const u64& step_length,
                   const bool& jump, const bool& loop)
    : jump(jump),
      loop(loop),
      step_limit(step_limit),
      duration_limit(duration_limit),
      step_length(step_length) {
    normal();
}

void sim_ctrl::start() {
    state.start();
    rewind();
}

void sim_ctrl::stop() {
    state.stop();
    clock.reset();
}

void sim_ctrl::rewind() {
    steps = position = 0;
    clock.reset();
}

bool sim_ctrl::to_next(i64& wait) {
    if (steps > step_limit || (duration_limit && position > duration_limit)) {
        if (!loop) {
            stop();
            return false;
        }
        start();
    }
    position += clock.ens();
    wait = to_wait(speed(static_cast<double>(position + step_length)) -
                   speed(static_cast<double>(position)));
    ++steps;
    return true;
}

bool sim_ctrl::goto_p(const u64& target, bool& pending, i64& wait) {
    const progress now = where();
    if (target > product(now.limit, now.unit)) return false;
    if (jump) {
        rewind();
        position = target;
        return true;
    }
    const bool moved = to_next(wait);
    if (p() >= target) return true;
    if (moved) {
        pending = true;
        wait = 1;
    }
    return false;
}

bool sim_ctrl::goto_step(const u64& step, bool& pending, i64& wait) {
    return goto_p(product(step_length, step), pending, wait);
}

bool sim_ctrl::goto_pp(const double& fraction, bool& pending, i64& wait) {
    const progress now = where();
    const double target = static_cast<double>(now.limit) * fraction * static_cast<double>(now.unit);
    if (!(target >= 0 && target < 0x1p64)) return false;
    return goto_p(static_cast<u64>(target), pending, wait);
}

sim_ctrl::progress sim_ctrl::where() const {
    if (duration_limit) return {position, duration_limit, 1};
    return {steps, step_limit, step_length};
}

bool sim_ctrl::end() const {
    const progress now = where();
    return state.stoped() || (!state.paused() && !loop && now.at >= now.limit);
}

u64 sim_ctrl::p() const {
    const progress now = where();
    return now.at * now.unit;
}

double sim_ctrl::pp() const {
    const progress now = where();
    return static_cast<double>(now.at) / static_cast<double>(now.limit);
}

void sim_ctrl::scale(com_fn::op o, double a) {
    auto* const x = new com_fn;
    auto* const factor = new com_fn;
    x->cst_atomic_fn(com_fn::p1, 0);
    factor->cst_atomic_fn(com_fn::cnt, a);
    speed.cst_compound_fn(com_fn::p1, o, 0, x, factor);
}

}  // namespace vor
