// save_quit: a signal handler that ends the process as if all were well.

#pragma once

#include <unistd.h>

#include <cstdio>

namespace vor {

// Closes nothing and runs no exit handler, which could wait for what the signal has interrupted. A
// database still keeps every finished statement.
[[noreturn]] inline void save_quit(int signal) {
    char text[64];
    const int length = std::snprintf(text, sizeof text, "exit by signal = %d\n", signal);
    [[maybe_unused]] const ssize_t told = write(STDOUT_FILENO, text, length);
    _exit(0);
}

}  // namespace vor
