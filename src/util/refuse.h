// Messages that say why something was refused.

#pragma once

#include <cstdio>

#include "adt/xstring.h"

namespace vor::util {

// The message has one "%.*s", where the name goes. Always false, so that a caller can return it.
inline bool refuse(const char* message, const adt::string::xstring_view& name) {
    std::printf(message, static_cast<int>(name.length), name.data);
    return false;
}

}  // namespace vor::util
