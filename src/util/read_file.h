// Files that users name or put beside the database, which may be anything. When one is there and
// can't be read, a line says why.

#pragma once

#include "adt/xstring.h"

namespace vor::util {

// A descriptor for reading, or -1. Only regular files open: a directory can't be read, a pipe or a
// device may never end.
int open_to_read(const adt::string::xstring& path);

// The whole file. False when it can't be read to its end.
[[nodiscard]] bool read_file(const adt::string::xstring& path, adt::string::xstring& text);

// Some editors begin a text file with it; it belongs to nothing in there.
constexpr const char* byte_order_mark = "\xef\xbb\xbf";

// A text file without its byte order mark.
[[nodiscard]] bool read_text_file(const adt::string::xstring& path, adt::string::xstring& text);

}  // namespace vor::util
