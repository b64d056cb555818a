// Regular expressions over UTF-8 text. A pattern must match the whole subject; this takes time
// linear in the subject's length.
//
//   .  [abc]  [^a-z]       any character, line feeds included; one of a set; one outside it
//   \d \w \s  \D \W \S     ASCII digit, letter-digit-underscore, blank; opposites; in sets too
//   \f \n \r \t \v  \x41  \u00e9  \U0001f600
//                          that character; a backslash makes any non-alphanumeric one literal
//   (x)  (?:x)  x|y        groups; alternatives, which may be empty
//   x*  x+  x?  x{2}  x{2,}  x{2,5}
//   ^  $                   start and end of the subject
//
// Everything else (back references, look-around, \b, a**, [z-a], a pattern of more than 5,000
// states) is invalid and matches nothing.

#pragma once

#include <memory>

#include "adt/xstring.h"

namespace vor::algorithm {

// Caches the last pattern compiled, even if invalid. For one thread at a time.
class reg_v1 {
public:
    reg_v1();
    ~reg_v1();

    bool match(const adt::string::xstring_view& pattern, const adt::string::xstring_view& subject);

private:
    struct machine;
    std::unique_ptr<machine> last;
};

}  // namespace vor::algorithm
