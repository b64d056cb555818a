// Sizes from which on something goes another way: a log that is long, a change that is large, a
// block that is full. Each stands beside the code that it decides. Programs keep the usual sizes;
// tests go through all of them and set others, so that some hundred rows meet every way.

#pragma once

#include "adt/types.h"

namespace vor::util {

class threshold {
public:
    // extreme: as far as it can be moved to that end at which small things count as large.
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
