// What a program does to its own process before anything else.

#pragma once

#include "adt/types.h"

namespace vor::util {

// Opens /dev/null for each standard descriptor that is closed. Otherwise the next file to be
// opened, perhaps one of the database, would get its number and the program's messages.
void open_standard_streams();

// Texts are UTF-8. What the system says stands within English messages, whatever the user's
// language.
void set_language();

// Bytes of data that this process may have: three quarters of what the machine and its control
// groups leave it, at most the limit that it was started with. A third is for the frames of the
// record stores (disk_adt/frame_pool.h), the rest for statements and their results.
u64 usable_memory();

// Makes that the limit, before there are other threads: a statement that wants more fails, where
// the kernel would end the process. An eighth of it, half a gigabyte at most, is kept when it is
// given back: the next statement needs as much again, and fresh pages from the kernel cost more
// than most statements.
void manage_memory(u32 workers = 0);

// After a large statement: gives the system what lies free between memory that is in use, if that
// is more than is kept.
void trim_memory();

// For the end: flushes standard output. False, after a line on standard error, when a part of it is
// lost, as on a full disk. Who has closed a pipe misses nothing.
bool is_output_whole();

// The line of a process that a signal ends. A signal handler may call it.
void print_signal(int signal);

}  // namespace vor::util
