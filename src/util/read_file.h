// Reads files that users name or put beside the database, which may be anything. When one exists
// and can't be read, a line says why.

#pragma once

#include "adt/xstring.h"

namespace vor::util {

class new_file;

// A descriptor for reading, or -1. Only regular files open: a directory can't be read, a pipe or a
// device may never end.
int open_to_read(const adt::string::xstring& path);

// The whole file. False when it can't be read to its end.
[[nodiscard]] bool read_file(const adt::string::xstring& path, adt::string::xstring& text);

// The same for a file that may exceed the memory: the copy is an unnamed file on that directory's
// file system.
[[nodiscard]] bool copy_file(const adt::string::xstring& path,
                             const adt::string::xstring& directory, new_file& copy);

// The text without the byte order mark that some editors put in front.
adt::string::xstring_view without_mark(const adt::string::xstring_view& text);

}  // namespace vor::util
