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
// No line runs in part. The last one of a file or a pipe may do without its line feed; what is
// typed without one, or comes before a failed read, is dropped. Where a terminal has cut a line,
// the user is told so and an empty one comes. One that doesn't fit into the memory is the last.
class line_reader {
public:
    // With a flag that signal handlers set, there are no more lines as soon as one of them has run.
    // The flag is looked at while SIGINT and SIGTERM are blocked, so no signal is missed.
    explicit line_reader(const volatile std::sig_atomic_t& signalled = no_signal)
        : signalled(signalled) {}

    input next(adt::string::xstring& line);

private:
    input find(adt::string::xstring& line);
    bool wait() const;  // false: a signal came first
    bool fill();        // false: end of input

    static constexpr std::sig_atomic_t no_signal = 0;

    const volatile std::sig_atomic_t& signalled;
    bool needs_feed = isatty(STDIN_FILENO);  // the last line, too
    bool cut = false;                        // by the terminal, the line that is coming
    adt::string::xstring buffer;
    u64 begin = 0;  // what lies before has been handed out
    bool at_end = false;
};

// Runs "help", "version" and "cls", which are known by their first letters alone, and passes over a
// line without anything but comments. False: the line is something else.
bool run_command(const adt::string::xstring& line, const char* version_line);

}  // namespace vor::shell
