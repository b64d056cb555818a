// What a power cut leaves: of all that was not synced, any part may be missing.
//
//   killed = cut_power_at(n, dir.path, seed, [] { ... });   // like kill_at, then loses a random
//   part check(synced_steps(), finished_steps());
//
// The model: a sector of 512 bytes holds what it held at some moment since its file was synced, so
// does the file's length. Names, directories and cut files are changed in order, as file systems
// with a journal do it: the latest such changes are missing. Files are synced by fdatasync, fsync
// or syncfs.

#pragma once

#include <string>

#include "kill_at.h"

// dir: an absolute path, everything that the child changes lies below it.
bool cut_power_at(u64 n, const std::string& dir, u64 seed, const std::function<void()>& work);

// finished_steps() when the journal was last synced.
u64 synced_steps();

// What the caught calls tell. Each does nothing unless the power will be cut.
namespace history {

void write(int fd, u64 at, u64 len);               // before it
void cut(const char* path, int fd, u64 len);       // before it; one of path and fd
void made(const char* path);                       // after it
void made_dir(const char* path);                   // after it
void removed_dir(const char* path);                // after it
void keep(const char* path);                       // before a file loses this name
void removed(const char* path);                    // after it
void renamed(const char* from, const char* to);    // after it
void exchanged(const char* from, const char* to);  // after it
void synced(int fd, bool all);

}  // namespace history
