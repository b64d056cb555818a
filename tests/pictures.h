// Snapshots of a directory, taken by a child process and kept for its parent.
//
//   pictures album(dir);
//   if (fork() == 0) ... { copied_files copies; album.take(copies); } ...
//   wait(nullptr);
//   for (u64 i = 0; i < album.count(); ++i) album.show(i);  // dir holds what it held then

#pragma once

#include <map>
#include <string>

#include "adt/types.h"

// Copies of files, open for reading and writing, by the inode of the original.
class copied_files {
public:
    copied_files() = default;
    ~copied_files();
    copied_files(const copied_files&) = delete;
    copied_files& operator=(const copied_files&) = delete;

    // Holes stay holes, and hard links to one file become hard links to one copy.
    void copy(const std::string& file, const std::string& to);
    void copy_tree(const std::string& from, const std::string& to);

    int of(u64 inode) const;  // -1: there is none

private:
    std::map<u64, int> copies;
};

class pictures {
public:
    explicit pictures(const std::string& dir);  // an absolute path
    ~pictures();
    pictures(const pictures&) = delete;
    pictures& operator=(const pictures&) = delete;

    // The directory must not change meanwhile.
    void take(copied_files& copies);
    u64 count() const { return taken; }
    void show(u64 i) const;

    std::string path_of(u64 i) const { return beside + '/' + std::to_string(i); }

    const std::string dir;

private:
    std::string beside;  // holds the pictures, on the same file system so that they can be moved
    u64& taken;
};

// Aborts the test when its own work on files fails.
void require(bool done, const std::string& what);
