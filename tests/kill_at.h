// Kills a process at any change that it makes to a file, to see what the next one finds.
//
//   for (u64 n = 1, killed = 1; killed; ++n) {
//       prepare();                             // fresh files, in the parent
//       killed = kill_at(n, [] { ... });       // in a child, which dies at its n-th change
//       check(finished_steps());               // reopen the files in the parent, look at them
//   }
//
// The loop ends when the child has run to its end. To check all changes in a single run, the child
// can also survive: it saves what a kill would leave, and goes on.
//
//   prepare();
//   at_every_kill(dir, [] { ... }, [&](u64 n) { check(finished_steps()); });
//
// Changes are creating, truncating, writing, renaming and removing files and directories. A write
// counts twice: before it and half-way through.
//
// For tests named *_kill_test.cpp. The calls are intercepted by the linker, so changes made inside
// a library (stdio, std::filesystem) are neither counted nor interrupted.

#pragma once

#include <functional>
#include <string>

#include "adt/types.h"

// Whether the child died at its n-th change, n counting from 1. Failed checks in it fail the test.
bool kill_at(u64 n, const std::function<void()>& work);

// Which changes to look at: the first one, then every step-th. The child dies at the last.
struct some_changes {
    u64 first = 1;
    u64 step = 1;
    u64 most = ~u64{0};
};

// Calls check(n) in the parent, with dir (an absolute path) as a kill at change n would leave it;
// finally with dir as the whole work leaves it, if the child ran to its end. Stops at the first
// failure.
void at_every_kill(const std::string& dir, const std::function<void()>& work,
                   const std::function<void(u64 n)>& check, some_changes which = {});

// The number of changes that work makes. Runs it in a child.
u64 changes_of(const std::function<void()>& work);

// The child counts here what was reported as done and must survive. The parent reads the number
// that the child had reached. Begins at 0 in each child.
u64& finished_steps();

// A new number, shared by this process and its later children.
u64& shared_number();

// While this exists, the n-th write of the process and all later ones find the disk full.
struct disk_full_at {
    explicit disk_full_at(u64 n);
    ~disk_full_at();
    bool was_reached() const;
};

// The same, but only for writes that need new space: existing bytes can still be overwritten.
struct no_room_at {
    explicit no_room_at(u64 n);
    ~no_room_at();
    bool was_reached() const;
};

// While this exists, the n-th call of a kind fails, as on a broken device or when memory is short.
// Later ones succeed: after a failed sync, the kernel has dropped what it couldn't write.
// Creating a directory counts as open, truncating a file as write, asking whether a file exists as
// measure.
enum class call { open, read, write, sync, rename, remove, request_memory, measure };
struct call_fails_at {
    call_fails_at(call which, u64 n);
    ~call_fails_at();
    bool was_reached() const;

private:
    const call which;
};
struct sync_fails_at : call_fails_at {
    explicit sync_fails_at(u64 n) : call_fails_at(call::sync, n) {}
};

// While this exists, the n-th sync and all later ones fail, and from then on so does every rename:
// the device accepts nothing more, but files can still be removed. Without can_write, writes fail
// as well, and the files stay as if the process had ended at this sync.
struct nothing_lasts_at {
    explicit nothing_lasts_at(u64 n, bool can_write = true);
    ~nothing_lasts_at();
    bool was_reached() const;
};

// While this exists, the file or directory at this path can be removed but not renamed, like a
// directory that a container has from its image.
struct immovable {
    explicit immovable(const char* path);
    ~immovable();
};

// While this exists, the n-th request for memory and all later ones fail.
struct no_memory_at {
    explicit no_memory_at(u64 n);
    ~no_memory_at();
    bool was_reached() const;
};
