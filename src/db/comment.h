// What separates the words of SQL text: blanks and comments. "#" and "//" begin a comment that ends
// with the line, "/*" one that ends with the matching "*/": these nest.

#pragma once

namespace vor::db {

inline bool is_blank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\f');
}

// Returns the end of the comment that begins at a position, the position itself when none does, or
// null when the comment is never closed.
const char* behind_comment(const char* at, const char* end);

}  // namespace vor::db
