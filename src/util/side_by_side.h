// The same work on many things, in several threads.

#pragma once

#include <functional>

#include "adt/types.h"

namespace vor::util {

// Calls work(0) to work(count - 1), each once, in at most `threads` threads. Returns when all are
// done.
void side_by_side(u64 count, u64 threads, const std::function<void(u64)>& work);

// The same for work that mostly waits for the device. If there is none to wait for, as with files
// in memory, threads would cost more than they save: they start only if the work isn't done soon.
void wait_side_by_side(u64 count, const std::function<void(u64)>& work);

}  // namespace vor::util
