#include "server/login_limiter.h"

#include <cstdio>

namespace vor {

using adt::string::xstring;
using namespace std::chrono_literals;

namespace {

constexpr struct {
    u8 failures;
    std::chrono::seconds ban;
} levels[] = {{30, 60s}, {20, 1800s}, {5, 1296000s}, {3, 0s}};

constexpr u8 last_level = 3;

void tell(const xstring& address, u8 level) {
    std::printf("ip: %.*s is banned ", static_cast<int>(address.length), address.data);
    if (level == last_level) {
        std::puts("until the server ends.");
    } else {
        std::printf("for %ld s.\n", static_cast<long>(levels[level].ban.count()));
    }
}

}  // namespace

bool login_limiter::is_baned(const xstring& address) {
    const std::lock_guard hold(mutex);
    const auto ban = ban_list.find(address);
    if (!ban) return false;
    if (now() < ban->value.second) return true;
    ban_list.erase(ban);
    return false;
}

bool login_limiter::limit_try_times(const xstring& address) {
    const std::lock_guard hold(mutex);
    attempts& tried = limit_list.insert_or_assign(address);
    if (++tried.count < levels[tried.level].failures) return true;
    tell(address, tried.level);
    if (tried.level == last_level) {
        ban_list.insert_or_assign(address, clock::time_point::max());
        limit_list.erase(address);
    } else {
        ban_list.insert_or_assign(address, now() + levels[tried.level].ban);
        tried = {static_cast<u8>(tried.level + 1), 0};
    }
    return false;
}

void login_limiter::reset_limit_try_times(const xstring& address) {
    const std::lock_guard hold(mutex);
    limit_list.erase(address);
}

}  // namespace vor
