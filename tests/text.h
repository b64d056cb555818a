// Lets GoogleTest print the system's texts.

#pragma once

#include <ostream>

#include "adt/xstring.h"

namespace vor::adt::string {

inline void PrintTo(const xstring_view& s, std::ostream* out) {
    *out << '"';
    out->write(s.data, static_cast<std::streamsize>(s.length));
    *out << '"';
}
inline void PrintTo(const xstring& s, std::ostream* out) {
    PrintTo(xstring_view(s), out);
}

}  // namespace vor::adt::string
