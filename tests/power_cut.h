// What a power cut leaves: of all that was not synced, any part may be missing.
//
//   at_every_power_cut(dir, journal, [] { ... }, [&](u64 n) {  // like at_every_kill
//       check(synced_steps(), finished_steps());                 // at least, at most
//   });
//
// Each sector of 512 bytes, and the length of each file, is as it was at some moment since the last
// sync of the file. Changes of names and truncations keep their order, as on a file system with a
// journal: only the latest ones are missing.

#pragma once

#include <string>

#include "kill_at.h"
#include "pictures.h"

// journal: the path in dir of the file whose syncs update synced_steps(). The seed decides what is
// lost; five cuts in a row lose data in five different ways.
void at_every_power_cut(const std::string& dir, const std::string& journal,
                        const std::function<void()>& work, const std::function<void(u64 n)>& check,
                        some_changes which = {}, u64 seed = 0);

// Cuts the power once, at the n-th change.
void cut_power_at(const std::string& dir, u64 n, u64 seed, const std::function<void()>& work);

// finished_steps() when the journal was last synced.
u64& synced_steps();

// Called by the intercepted calls. Records nothing unless the power will be cut.
namespace history {

enum class kind { write, cut, make, make_dir, remove, remove_dir, rename };

void before_write(int fd, u64 at, u64 len);
void before_cut(const std::string& path, u64 len);
void before_loss(const char* path);  // of this name
void changed(kind what, const char* from, const char* to = "");
void synced(int fd);
void sync_failed(int fd);  // the kernel drops what it couldn't write

// Removes from picture i of the directory what the power cut loses.
void lose(u64 i, const std::string& dir, const std::string& picture, copied_files& copies);

}  // namespace history
