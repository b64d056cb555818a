// qtp::commit: a task with a result.

#pragma once

#include <functional>
#include <future>
#include <memory>

#include "server/qtp.h"

namespace vor::conpar {

// Copies the callable and its arguments; std::ref passes one by reference. The future reports a
// broken promise when the pool ends before the task's turn comes.
template <class... Call>
auto qtp::commit(Call&&... call) {
    auto bound = std::bind(std::forward<Call>(call)...);
    const auto work = std::make_shared<std::packaged_task<decltype(bound())()>>(std::move(bound));
    auto result = work->get_future();
    add([work] { (*work)(); });
    return result;
}

}  // namespace vor::conpar
