// sim_ctrl: paces a stepped run. The caller asks for the next step, waits for the time returned and
// takes the step.
//
// A run with a duration limit is timed: its position follows the clock. That of any other follows
// from its steps. The waiting time of a step is the increase, over its length, of a speed curve: a
// function of the position in nanoseconds.

#pragma once

#include "server/tools/com_fn.h"
#include "server/tools/state_ctrl.h"
#include "server/tools/time_line.h"

namespace vor {

class sim_ctrl {
public:
    // Lengths in nanoseconds; a duration limit of 0 is none. jump: goto_* go there at once instead
    // of step by step. loop: the run begins anew at its end.
    sim_ctrl(const u64& step_limit, const u64& duration_limit, const u64& step_length,
             const bool& jump, const bool& loop);

    void start();
    void stop();
    void pause() { state.pause(); }  // the clock runs on: a timed run has moved when it continues
    void conte() { state.conte(); }

    // Begins the next step; wait is its length in nanoseconds. False: the run has ended.
    bool to_next(i64& wait);

    // Go to a position in nanoseconds, to a step, to a fraction of the run (0 to 1). True: arrived.
    // False with pending set: one step nearer; call it again after the wait.
    // False without: the target lies outside the run.
    bool goto_p(const u64& target, bool& pending, i64& wait);
    bool goto_step(const u64& step, bool& pending, i64& wait);
    bool goto_pp(const double& fraction, bool& pending, i64& wait);

    void reset_max_step(const u64& n) { step_limit = n; }
    void reset_max_duration(const u64& ns) { duration_limit = ns; }
    void reset_delta(const u64& ns) { step_length = ns; }

    bool end() const;   // whether the last step has been taken; to_next() still gives one more
    u64 p() const;      // position in nanoseconds
    double pp() const;  // the fraction of the run that is done

    // The speed curve: waiting as long as a step is, a times shorter, a times longer.
    void normal() { speed.cst_atomic_fn(com_fn::p1, 0); }
    void acc(const double& a) { scale(com_fn::div, a); }
    void dec(const double& a) { scale(com_fn::mul, a); }

private:
    // Where the run is and where it ends, in units of `unit` nanoseconds.
    struct progress {
        u64 at, limit, unit;
    };
    progress where() const;
    void rewind();
    void scale(com_fn::op o, double a);

    time_line clock;
    state_ctrl state;
    com_fn speed;
    bool jump, loop;
    u64 step_limit, duration_limit, step_length;
    u64 steps = 0;
    u64 position = 0;
};

}  // namespace vor
