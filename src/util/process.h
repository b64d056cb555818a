// What programs do for their own process, most of it at the start.

#pragma once

#include "adt/types.h"

namespace vor::util {

// Opens /dev/null for each standard descriptor that is closed. Otherwise the next file to be
// opened, perhaps one of the database, would get its number and the program's messages.
void open_standard_streams();

// Selects UTF-8, and English system messages whatever the user's language: they are printed within
// English ones.
void set_language();

// Bytes of data that this process may use: three quarters of what the machine and its control
// groups allow, at most the limit that it was started with. A third is for the frames of the record
// stores (disk_adt/frame_pool.h), the rest for statements and their results.
u64 usable_memory();

// Makes that the process's limit: a statement that needs more fails, instead of the kernel killing
// the process. Call it before starting other threads. Of freed memory, an eighth of the limit is
// kept, at most half a gigabyte: the next statement needs as much again, and fresh pages from the
// kernel cost more than most statements.
void manage_memory(u32 workers = 0);

// After a large statement: returns free memory between used blocks to the system, if there is more
// of it than is kept.
void trim_memory();

// Flushes standard output at the program's end. False, after a line on standard error, when a part
// of it is lost, as on a full disk. A closed pipe is no loss: its reader wanted no more.
bool is_output_whole();

// Prints the line that names the signal that ends a process. A signal handler may call it.
void print_signal(int signal);

}  // namespace vor::util
