// Prints the progress of a long operation once a second, and nothing for one that is done sooner.

#pragma once

#include <chrono>
#include <cstdio>

#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::util {

class progress {
public:
    progress(const adt::string::xstring& file, const char* work) : file(file), work(work) {}

    void show(u64 done, u64 all) {
        const clock::time_point now = clock::now();
        if (now - last < std::chrono::seconds(1)) return;
        last = now;
        std::printf("%.*s: %s, %lu%% done.\n", static_cast<int>(file.length), file.data, work,
                    done * 100 / all);
        std::fflush(stdout);
    }

private:
    using clock = std::chrono::steady_clock;

    const adt::string::xstring& file;
    const char* const work;
    clock::time_point last = clock::now();
};

}  // namespace vor::util
