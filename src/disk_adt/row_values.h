// The values of a column without its nodes, which take some six times as much memory. For reading
// single rows scattered over the file, each in a block of its own. All values are loaded at once
// when a part of the blocks has been read for such rows, and are valid until the file changes.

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
    // (tree_core.h). alone: the values may be loaded for this row.
    bool find(const tree_core& rows, u64 homes, u64 row_id, bool alone, u8* room);

    // Counts blocks that were read for a single row.
    void has_read(u64 blocks) { read += blocks; }

private:
    bool load(const tree_core& rows, u64 homes);
    bool fill(const tree_core& rows, u64 homes);
    template <class size>
    bool fill(const tree_core& rows, u64 homes, size len);
    void let_go();

    u64 version = 0;  // of the file
    u64 read = 0;     // blocks, since it has that version
    u64 bytes = 0;
    std::unique_ptr<u8[]> values;
    std::vector<bool> strangers;  // for each row, whether it isn't at home
};

}  // namespace vor::disk_adt
