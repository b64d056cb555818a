// Catches the exceptions of a statement: out of memory, a lock that fails. The statement has failed
// then, and the next one can run.

#pragma once

#include <exception>
#include <new>

#include "util/refuse.h"

namespace vor::db::sql {

template <class Work>
bool guarded(Work work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return util::refuse("statement failed: it needs more memory than is free\n");
    } catch (const std::exception& failure) {
        return util::refuse("statement failed: %s\n", failure.what());
    }
}

}  // namespace vor::db::sql
