// Counts the failed logins of each address, and bans an address that fails too often: for longer
// each time, in the end for good.
//
//   level             0     1       2        3
//   failures to ban   30    20      5        3
//   ban               60 s  1800 s  15 days  for good
//
// A ban takes the address to the next level, a successful login back to level 0. Everything is
// forgotten when the process ends.

#pragma once

#include <chrono>
#include <mutex>

#include "adt/map.h"
#include "adt/xstring.h"

namespace vor {

class login_limiter {
public:
    using clock = std::chrono::steady_clock;

    login_limiter(clock::time_point (*now)() = clock::now) : now(now) {}

    bool is_baned(const adt::string::xstring& address);

    // Counts a failure. False: the address is banned from now on.
    bool limit_try_times(const adt::string::xstring& address);

    void reset_limit_try_times(const adt::string::xstring& address);

private:
    struct attempts {
        u8 level = 0;
        u8 count = 0;
    };

    std::mutex mutex;
    clock::time_point (*now)();
    adt::map<adt::string::xstring, attempts> limit_list;
    adt::map<adt::string::xstring, clock::time_point> ban_list;  // when each ban ends
};

}  // namespace vor
