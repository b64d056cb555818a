// What a program does to its own process before anything else.

#pragma once

namespace vor::util {

// Opens /dev/null for each standard descriptor that is closed. Otherwise the next file to be
// opened, perhaps one of the database, would get its number and the program's messages.
void open_standard_streams();

// Memory that is given back is kept: the next statement needs as much again, and fresh pages from
// the kernel cost more than most statements. Threads that share an arena wait for each other in
// every allocation.
void keep_freed_memory(int arenas = 1);

// Three quarters of the machine's memory are this process's data at most: a statement that wants
// more fails, where the kernel would end the process.
void limit_memory();

// The line of a process that a signal ends. A signal handler may call it.
void print_signal(int signal);

}  // namespace vor::util
