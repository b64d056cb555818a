// The same work on many things, in several threads.

#pragma once

#include <functional>

#include "adt/types.h"

namespace vor::util {

// Calls work(0) to work(count - 1), each once, with as many threads as asked for or fewer. Comes
// back when all are done.
void side_by_side(u64 count, u64 threads, const std::function<void(u64)>& work);

// The same for work that mostly waits for the device. Where there is none, as in memory, threads
// would take longer than all of it: they come when it hasn't ended soon.
void wait_side_by_side(u64 count, const std::function<void(u64)>& work);

}  // namespace vor::util
