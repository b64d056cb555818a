// Messages that say why something was refused, and in which session.

#pragma once

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <tuple>

#include "algorithm/code_point.h"

namespace vor::util {

// While one exists, this thread's lines begin with "session 7: ".
class session_lines {
public:
    explicit session_lines(u32 session) { of = session; }
    ~session_lines() { of = none; }
    session_lines(const session_lines&) = delete;
    session_lines& operator=(const session_lines&) = delete;

    static void begin_line() {
        if (of != none) std::printf("session %u: ", of);
    }

private:
    static constexpr u32 none = ~u32{0};
    static inline thread_local constinit u32 of = none;
};

// While one exists, this thread's lines aren't printed: what fails now is tried another way, or has
// been reported.
class muted {
public:
    muted() { ++depth; }
    ~muted() { --depth; }
    muted(const muted&) = delete;
    muted& operator=(const muted&) = delete;

    static bool now() { return depth != 0; }

private:
    static inline thread_local constinit int depth = 0;
};

namespace message {

inline thread_local constinit u64 count = 0;

// Names and literals of a statement can be megabytes long.
constexpr u64 longest_text = 1000;

// What printf gets for an argument: a text for "%.*s", everything else as it is.
inline std::tuple<int, const char*> part(const adt::string::xstring_view& text) {
    return {static_cast<int>(algorithm::beginning(text, longest_text).length), text.data};
}
inline std::tuple<int, const char*> part(const adt::string::xstring& text) {
    return part(adt::string::xstring_view(text));
}
inline std::tuple<const char*> part(const char* text) {
    return {text};
}
template <class T>
std::tuple<T> part(const T& number) {
    return {number};
}

}  // namespace message

// How many lines this thread has printed.
inline u64 lines_said() {
    return message::count;
}

// Prints as printf does; texts go to "%.*s". Always false, so that a caller can return it.
template <class... Args>
bool refuse(const char* format, const Args&... args) {
    if (muted::now()) return false;
    ++message::count;
    ::flockfile(stdout);
    session_lines::begin_line();
    std::apply([&](auto... parts) { std::printf(format, parts...); },
               std::tuple_cat(message::part(args)...));
    ::funlockfile(stdout);
    return false;
}

// Prints the path and what errno says about it.
inline bool report_errno(const adt::string::xstring& path) {
    return refuse("%.*s: %s.\n", path, std::strerror(errno));
}

}  // namespace vor::util
