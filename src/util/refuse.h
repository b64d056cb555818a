// Messages that say why something was refused.

#pragma once

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <tuple>

#include "adt/xstring.h"

namespace vor::util {

namespace message {

// What printf gets for an argument: a text for "%.*s", everything else as it is.
inline std::tuple<int, const char*> part(const adt::string::xstring_view& text) {
    return {static_cast<int>(text.length), text.data};
}
inline std::tuple<int, const char*> part(const adt::string::xstring& text) {
    return {static_cast<int>(text.length), text.data};
}
inline std::tuple<const char*> part(const char* text) {
    return {text};
}
template <class T>
std::tuple<T> part(const T& number) {
    return {number};
}

}  // namespace message

// Prints as printf does; texts go to "%.*s". Always false, so that a caller can return it.
template <class... Args>
bool refuse(const char* format, const Args&... args) {
    std::apply([&](auto... parts) { std::printf(format, parts...); },
               std::tuple_cat(message::part(args)...));
    return false;
}

// Prints the path and what errno says about it.
inline bool report_errno(const adt::string::xstring& path) {
    return refuse("%.*s: %s.\n", path, std::strerror(errno));
}

}  // namespace vor::util
