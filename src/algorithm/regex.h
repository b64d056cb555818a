// Regular expressions over UTF-8 text. A pattern has to match the whole subject, in time that grows
// with the subject's length alone.
//
//   .  [abc]  [^a-z]       any character, line feeds included; one of a set; one outside it
//   \d \w \s  \D \W \S     ASCII digit, letter-digit-underscore, blank; opposites; in sets too
//   \f \n \r \t \v  \x41  \u00e9  \U0001f600
//                          that character; a backslash before any other sign is the sign itself
//   (x)  (?:x)  x|y        groups; choice, also of nothing
//   x*  x+  x?  x{2}  x{2,}  x{2,5}
//   ^  $                   start and end of the subject
//
// Everything else (back references, look-around, \b, a**, [z-a], a pattern of more than 5,000
// states) is invalid and matches nothing.

#pragma once

#include <memory>

#include "adt/xstring.h"

namespace vor::algorithm {

// Keeps the last pattern compiled, the invalid ones too. One thread at a time.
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
