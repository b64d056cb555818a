// What the two shells share at their prompts: reading a line of any length, and the commands that
// aren't SQL.

#pragma once

#include <unistd.h>

#include <csignal>

#include "adt/xstring.h"

namespace vor::shell {

enum class input { line, end, interrupted };

// Lines from standard input, without the line feed and a byte order mark. Standard output is
// flushed before a wait for more.
//
// No incomplete line is returned. The last one of a file or a pipe needs no line feed; what is
// typed without one, or precedes a failed read, is dropped. When a terminal has cut a line, a
// message says so and the line is empty. A line that doesn't fit into memory ends the input.
class line_reader {
public:
    // signalled: a flag that signal handlers set; there are no more lines then. It is checked while
    // SIGINT and SIGTERM are blocked, so no signal is missed.
    explicit line_reader(const volatile std::sig_atomic_t& signalled = no_signal)
        : signalled(signalled) {}

    input next(adt::string::xstring& line);

private:
    input find(adt::string::xstring& line);
    bool wait() const;  // false: a signal came first
    bool fill();        // false: end of input

    static constexpr std::sig_atomic_t no_signal = 0;

    const volatile std::sig_atomic_t& signalled;
    bool needs_feed = isatty(STDIN_FILENO);  // even the last line
    bool cut = false;                        // the terminal has cut the next line
    adt::string::xstring buffer;
    u64 begin = 0;  // what precedes it has been returned
    bool at_end = false;
};

// Runs a line that begins with "help", "version" or "cls", and ignores one that holds nothing but
// comments. False: the line is something else.
bool run_command(const adt::string::xstring& line, const char* version_line);

}  // namespace vor::shell
