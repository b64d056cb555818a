#include "adt/fair_part.h"

#include <malloc.h>
#include <stdio.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <new>

namespace vor::adt {

namespace {

constexpr u64 parts = 32;

std::atomic<u64> at_work = 0;
thread_local bool has_part = false;

// What the kernel counts against the limit for data.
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
    has_part = true;
    ++at_work;
}

fair_part::~fair_part() {
    has_part = false;
    --at_work;
}

void fair_part::look(u64 bytes) {
    asked = 0;
    rlimit most;
    if (!has_part || getrlimit(RLIMIT_DATA, &most) != 0 || most.rlim_cur == RLIM_INFINITY) return;
    const u64 part = most.rlim_cur / parts;
    if (static_cast<i64>(held) <= static_cast<i64>(part)) return;
    const u64 needed = data_of_process() + bytes + part * (at_work + 1);
    // The heap keeps what was given back. Counting that takes longer.
    if (needed <= most.rlim_cur || needed - mallinfo2().fordblks <= most.rlim_cur) return;
    held -= bytes;
    throw std::bad_alloc();
}

}  // namespace vor::adt
