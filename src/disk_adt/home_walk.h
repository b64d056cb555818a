// Walks the homes of rows (tree_core.h) in file order, for callers that need each of them once: the
// file is read in large pieces, and nothing stays in memory.
//
//   home_walk at(rows, 1, homes(rows));
//   while (at.next()) ... at.id(), at.entry() ...
//   if (!at.is_whole()) ...

#pragma once

#include <vector>

#include "adt/types.h"

namespace vor::disk_adt {

class tree_core;

class home_walk {
public:
    home_walk(const tree_core& rows, u64 first_id, u64 last_id);

    // The first call leads to the first home.
    bool next() {
        if (here == end && !read()) return false;
        current = here;
        here += rec_len;
        ++row;
        return true;
    }

    u64 id() const { return row; }
    // The entry at this home: its row id is id() if the row is there, 0 where one was deleted.
    const u8* entry() const { return current; }

    // False: the walk ended early on a read error, without a message.
    bool is_whole() const { return row == last; }

private:
    bool read();

    const tree_core& rows;
    const u64 rec_len;
    u64 row;
    const u64 last;
    std::vector<u8> nodes;
    const u8 *current = nullptr, *here = nullptr, *end = nullptr;
};

}  // namespace vor::disk_adt
