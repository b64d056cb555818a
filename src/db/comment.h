// Comments in SQL text: "#" and "//" up to the end of the line, "/*" up to its own "*/", since
// these nest.

#pragma once

namespace vor::db {

// Where the comment ends that begins there. The place itself when none does; null when it is never
// closed.
const char* behind_comment(const char* at, const char* end);

}  // namespace vor::db
