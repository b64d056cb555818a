// The values of a column without its nodes, which take some six times as much: for who asks for
// single rows here and there in the file, each in a block of its own. They are taken into memory
// all at once as soon as a part of the blocks was read for such rows, and hold until the file
// changes.

#pragma once

#include <memory>
#include <vector>

#include "adt/types.h"

namespace vor::disk_adt {

class tree_core;

class row_values {
public:
    row_values() = default;
    ~row_values() { let_go(); }
    row_values(const row_values&) = delete;
    row_values& operator=(const row_values&) = delete;

    // Writes the row's entry into room. False: it has to be looked up. homes: those of the tree
    // (tree_core.h). alone: the values may be taken into memory for it.
    bool find(const tree_core& rows, u64 homes, u64 row_id, bool alone, u8* room);

    // So many blocks were read for a single row.
    void has_read(u64 blocks) { read += blocks; }

private:
    bool load(const tree_core& rows, u64 homes);
    bool fill(const tree_core& rows, u64 homes);
    template <class size>
    bool fill(const tree_core& rows, u64 homes, size len);
    void let_go();

    u64 version = 0;  // of the file
    u64 read = 0;     // since it has that one
    u64 bytes = 0;
    std::unique_ptr<u8[]> values;
    std::vector<bool> strangers;  // for each row, whether it isn't at home
};

}  // namespace vor::disk_adt
