// What separates the words of SQL text: blanks and comments. "#" and "//" begin one that goes up to
// the end of the line, "/*" one up to its own "*/", since these nest.

#pragma once

namespace vor::db {

inline bool is_blank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\f');
}

// Where the comment ends that begins there. The place itself when none does; null when it is never
// closed.
const char* behind_comment(const char* at, const char* end);

}  // namespace vor::db
