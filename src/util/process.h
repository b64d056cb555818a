// What a program does to its own process before anything else.

#pragma once

namespace vor::util {

// Opens /dev/null for each standard descriptor that is closed. Otherwise the next file to be
// opened, perhaps one of the database, would get its number and the program's messages.
void open_standard_streams();

}  // namespace vor::util
