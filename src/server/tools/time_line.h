// time_line: a stopwatch that counts nanoseconds of the system clock.

#pragma once

#include <chrono>

#include "adt/types.h"

namespace vor {

inline i64 system_ns() {
    using namespace std::chrono;
    return duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count();
}

// When the program started. Time lines count from here.
inline const i64 atmb = system_ns();

class time_line {
public:
    time_line() { reset(); }

    void reset() {
        total = 0;
        last = now();
    }

    // Nanoseconds since the last call or reset; 0 when the clock was set back meanwhile.
    u64 ens() {
        const i64 time = now();
        const u64 passed = time > last ? static_cast<u64>(time - last) : 0;
        last = time;
        total += passed;
        return passed;
    }

    u64 tns() const { return total; }        // the sum of all ens() since the last reset
    void skip(const u64& n) { total -= n; }  // takes n off that sum

private:
    static i64 now() { return system_ns() - atmb; }  // negative if the clock was set back that far

    u64 total;
    i64 last;
};

}  // namespace vor
