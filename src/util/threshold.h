// Sizes at which the code takes another path: for a long log, a large change, a full block. Each is
// defined beside the code that uses it. Programs keep the usual sizes; tests go through all of them
// and set others, so that a few hundred rows exercise every path.

#pragma once

#include "adt/types.h"

namespace vor::util {

class threshold {
public:
    // extreme: the furthest it can be set in the direction that makes small things count as large.
    threshold(const char* name, u64 usual, u64 extreme)
        : name(name), usual(usual), extreme(extreme), value(usual), behind(latest) {
        latest = this;
    }
    threshold(const threshold&) = delete;
    threshold& operator=(const threshold&) = delete;

    operator u64() const { return value; }

    // For tests, before they open a database.
    void set(u64 size) { value = size; }
    static threshold* first() { return latest; }
    threshold* next() const { return behind; }

    const char* const name;
    const u64 usual;
    const u64 extreme;

private:
    u64 value;
    threshold* const behind;

    static inline constinit threshold* latest = nullptr;
};

}  // namespace vor::util
