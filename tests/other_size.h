// While this exists, a threshold (util/threshold.h) has another value, so that a small fixture
// takes the path for large sizes.

#pragma once

#include <cstring>

#include "util/threshold.h"

struct other_size {
    other_size(const char* name, u64 size) : of(find(name)) { of.set(size); }
    ~other_size() { of.set(of.usual); }
    other_size(const other_size&) = delete;
    other_size& operator=(const other_size&) = delete;

private:
    static vor::util::threshold& find(const char* name) {
        vor::util::threshold* at = vor::util::threshold::first();
        while (std::strcmp(at->name, name) != 0) at = at->next();
        return *at;
    }

    vor::util::threshold& of;
};
