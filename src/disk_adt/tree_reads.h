// Reads rows of a column by row id and by rank, which is the 0-based place in row-id order.

#pragma once

#include "adt/vector.h"
#include "db/types.h"
#include "disk_adt/avl_t.h"
#include "disk_adt/tree_cursor.h"

namespace vor::disk_adt {

template <class T>
using row_tree = avl_t<db::field_sv<T>, true>;

// Positions of nodes; no_node when there is none. Valid until the tree changes.
i64 min_node(const tree_core& tree);
i64 max_node(const tree_core& tree);
i64 select_node_i(const tree_core& rows, u64 rank);

// How many rows have a smaller id.
u64 rank_of(const tree_core& rows, u64 row_id);

// The largest row id; 0 without rows. For a tree that was just opened.
u64 last_row_id(const tree_core& rows);

// Looks up many rows by ascending id, without a search for each.
class row_lookup {
public:
    explicit row_lookup(const tree_core& rows);

    // The entry's bytes, unaligned and valid until the next call; null when there is no such row.
    // alone: the next row wanted isn't near.
    const u8* find(u64 row_id, bool alone = false) {
        if (!neighbours || get_field<u64>(last + rows.layout().rec_len(), 0) != row_id)
            return search(row_id, alone);
        --neighbours;
        return last += rows.layout().rec_len();
    }

private:
    const u8* search(u64 row_id, bool alone);
    const u8* look_for(u64 row_id, bool alone);
    const u8* walk_to(u64 row_id);

    const tree_core& rows;
    tree_cursor at;  // for rows that aren't at home
    const u64 homes;
    const bool is_large;  // few blocks are needed twice
    u64 ahead = 0;        // how many slots before its home the last row was
    u32 strangers = 0;    // rows in succession not found by their homes
    const u8* last = nullptr;
    u64 neighbours = 0;  // rows that directly follow the last one in memory
    bool started = false;
    walk_pace pace;
    u8 room[longest_node];
};

// The entry in a node. no_node gives row id 0 and the type's default value.
template <class T>
db::field_sv<T> entry_at(const row_tree<T>& rows, i64 pos) {
    db::field_sv<T> entry;
    if (pos != no_node) {
        const u8* node = rows.store().view(pos);
        get_entry(node + rows.layout().entry_at(), entry);
    }
    return entry;
}

template <class T>
db::field_sv<T> select(const row_tree<T>& rows, u64 rank) {
    return entry_at(rows, select_node_i(rows, rank));
}

// The ids of the rows with the ranks `from` to `to`, both included, as far as there are any. If
// `from` is past the last row, out is unchanged.
void range(const tree_core& rows, u64 from, u64 to, adt::vector<u64>& out);

}  // namespace vor::disk_adt
