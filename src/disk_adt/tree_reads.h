// Reads rows of a column by row id and by rank, which is the 0-based place in row-id order.

#pragma once

#include <algorithm>

#include "adt/vector.h"
#include "db/types.h"
#include "disk_adt/avl_t.h"
#include "disk_adt/tree_cursor.h"

namespace vor::disk_adt {

template <class T>
using row_tree = avl_t<db::field_sv<T>, true>;

// Positions of nodes; no_node when there is none. They hold until the tree changes.
i64 min_node(const tree_core& tree);
i64 max_node(const tree_core& tree);
i64 find_node(const tree_core& rows, u64 row_id);
i64 select_node_i(const tree_core& rows, u64 rank);

// The row id in a node.
u64 row_id_at(const tree_core& tree, i64 pos);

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

// The rows of the ranks from to to, both included, as far as there are any. When from is behind the
// last row, out stays as it is.
template <class T>
void range(const row_tree<T>& rows, u64 from, u64 to, adt::vector<db::field_sv<T>>& out) {
    const u64 size = rows.size();
    if (from >= size || from > to) return;
    const u64 count = std::min(to, size - 1) - from + 1;

    adt::vector<db::field_sv<T>> found;
    found.resize(count);
    u64 n = 0;
    tree_cursor at(rows);
    for (at.seek_rank(from); n < count && at.entry(); at.next()) get_entry(at.entry(), found[n++]);
    found.resize(n);
    out.swap(found);
}

}  // namespace vor::disk_adt
