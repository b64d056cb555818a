// Where a statement's exceptions end: memory that is used up, a lock that fails. The statement has
// failed then, and the next one can run.

#pragma once

#include <cstdio>
#include <exception>

namespace vor::db::sql {

template <class Work>
bool guarded(Work work) {
    try {
        return work();
    } catch (const std::exception& failure) {
        std::printf("statement failed: %s\n", failure.what());
        return false;
    }
}

}  // namespace vor::db::sql
