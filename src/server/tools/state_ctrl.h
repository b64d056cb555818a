// state_ctrl: whether something is stopped, running or paused.

#pragma once

#include "adt/types.h"

namespace vor {

// The state that an action leads to: rows are state_ctrl::act, columns the states stopped, running
// and paused. 8: not allowed.
inline constexpr u8 rs_act[4][3] = {{1, 8, 1}, {8, 0, 0}, {8, 2, 8}, {8, 8, 1}};

class state_ctrl {
public:
    enum class act { start, stop, pause, conte };

    bool can_do(const act& a) const { return next(a) != 8; }

    // Without effect where they aren't allowed.
    void start() { apply(act::start); }
    void stop() { apply(act::stop); }
    void pause() { apply(act::pause); }
    void conte() { apply(act::conte); }

    bool stoped() const { return state == 0; }
    bool running() const { return state == 1; }
    bool paused() const { return state == 2; }

private:
    u8 next(act a) const { return rs_act[static_cast<int>(a)][state]; }
    void apply(act a) {
        if (can_do(a)) state = next(a);
    }

    u8 state = 0;
};

}  // namespace vor
