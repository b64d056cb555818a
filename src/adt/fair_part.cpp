#include "adt/fair_part.h"

#include <malloc.h>
#include <stdio.h>
#include <sys/resource.h>
#include <unistd.h>

#include <new>

namespace vor::adt {

namespace {

thread_local bool is_sharing = false;

// What the kernel counts against RLIMIT_DATA, and the main thread's stack.
u64 data_of_process() {
    u64 pages = 0;
    if (FILE* file = fopen("/proc/self/statm", "re")) {
        if (fscanf(file, "%*u %*u %*u %*u %*u %lu", &pages) != 1) pages = 0;
        fclose(file);
    }
    return pages * static_cast<u64>(sysconf(_SC_PAGESIZE));
}

}  // namespace

fair_part::fair_part() {
    held = asked = 0;
    is_sharing = true;
}

fair_part::~fair_part() {
    is_sharing = false;
}

void fair_part::look(u64 bytes) {
    asked = 0;
    rlimit most;
    if (!is_sharing || getrlimit(RLIMIT_DATA, &most) != 0 || most.rlim_cur == RLIM_INFINITY) return;
    const auto is_fair = [&](u64 used) {
        const i64 left = static_cast<i64>(most.rlim_cur - used - bytes);
        return left >= static_cast<i64>(most.rlim_cur / 8) || static_cast<i64>(held) <= left / 2;
    };
    const u64 used = data_of_process();
    // Some of it is freed memory that the heap keeps. Measuring that is slower, so it comes second.
    if (is_fair(used) || is_fair(used - mallinfo2().fordblks)) return;
    held -= bytes;
    throw std::bad_alloc();
}

}  // namespace vor::adt
