// Kills a process at any change that it makes to a file, to see what the next one finds.
//
//   for (u64 n = 1, killed = 1; killed; ++n) {
//       prepare();                             // fresh files, in the parent
//       killed = kill_at(n, [] { ... });       // in a child, which dies at its n-th change
//       check(finished_steps());               // reopen the files in the parent, look at them
//   }
//
// The last round is the one in which the child came to its end. To see all of them from a single
// run, the child needn't die: it puts aside what it would leave, and lives on.
//
//   prepare();
//   at_every_kill(dir, [] { ... }, [&](u64 n) { check(finished_steps()); });
//
// Every change is a place to die: making, emptying, writing, cutting, renaming and removing files
// and directories; a write is two, before it and half-way through.
//
// For tests named *_kill_test.cpp. The calls are caught when the test is linked, so changes made
// inside a library (stdio, std::filesystem) are neither counted nor killed at.

#pragma once

#include <functional>
#include <string>

#include "adt/types.h"

// Whether the child died at its n-th change, n counting from 1. Failed checks in it fail the test.
bool kill_at(u64 n, const std::function<void()>& work);

// Some of all changes: the first, and each step further; the child dies at the last.
struct some_changes {
    u64 first = 1;
    u64 step = 1;
    u64 most = ~u64{0};
};

// dir, an absolute path, holds whatever a kill would leave there when check(n) is called, in the
// parent; at last what the whole work leaves, if the child lived to its end. Ends at the first
// failure.
void at_every_kill(const std::string& dir, const std::function<void()>& work,
                   const std::function<void(u64 n)>& check, some_changes which = {});

// How many changes it makes, in a child of its own.
u64 changes_of(const std::function<void()>& work);

// For the child to count what it was told to be done: whatever is finished must last. The parent
// reads the number that the child had reached. Begins at 0 in each child.
u64& finished_steps();

// A new number that this process shares with the children it will have.
u64& shared_number();

// As long as it lives, the n-th write of this process and all later ones find the disk full.
struct disk_full_at {
    explicit disk_full_at(u64 n);
    ~disk_full_at();
    bool was_reached() const;
};

// The same for the n-th write that needs room: what a file has may still be overwritten.
struct no_room_at {
    explicit no_room_at(u64 n);
    ~no_room_at();
    bool was_reached() const;
};

// As long as it lives, the n-th call of a kind fails, as on a broken device or in a moment without
// memory. Later ones don't: after a sync, the kernel has forgotten what it couldn't write. Making a
// directory counts as opening, shortening a file as writing, asking whether there is one as
// measuring.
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

// As long as it lives, the n-th sync and all later ones fail, and files keep their names from then
// on: a device that takes nothing more, where files can still be removed. If nothing can be written
// either, files stay as those of a process that ended at this sync.
struct nothing_lasts_at {
    explicit nothing_lasts_at(u64 n, bool can_write = true);
    ~nothing_lasts_at();
    bool was_reached() const;
};

// As long as it lives, what has this path can be removed but not moved, like a directory that a
// container has from its image.
struct immovable {
    explicit immovable(const char* path);
    ~immovable();
};

// As long as it lives, the n-th request for memory and all later ones fail.
struct no_memory_at {
    explicit no_memory_at(u64 n);
    ~no_memory_at();
    bool was_reached() const;
};
