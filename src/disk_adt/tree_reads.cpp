#include "disk_adt/tree_reads.h"

namespace vor::disk_adt {

namespace {

// The last node on the way along one side.
i64 edge(const tree_core& tree, u64 side) {
    i64 last = no_node;
    for (i64 pos = tree.root(); pos != no_node;) {
        last = pos;
        pos = get_field<i64>(tree.store().view(pos), side);
    }
    return last;
}

}  // namespace

i64 min_node(const tree_core& tree) {
    return edge(tree, left_at);
}
i64 max_node(const tree_core& tree) {
    return edge(tree, right_at);
}

u64 row_id_at(const tree_core& tree, i64 pos) {
    return get_field<u64>(tree.store().view(pos), tree.layout().entry_at());
}

i64 find_node(const tree_core& rows, u64 row_id) {
    node_store& store = rows.store();
    const u32 id_at = rows.layout().entry_at();

    // Rows are appended. In a tree that never lost one, so that every record slot is in use, row r
    // usually lies in slot r - 1.
    const u64 size = rows.size();
    if (row_id - 1 < size && size == store.slots()) {
        const i64 pos = (row_id - 1) * rows.layout().rec_len();
        if (row_id_at(rows, pos) == row_id) return pos;
    }

    for (i64 pos = rows.root(); pos != no_node;) {
        const u8* node = store.view(pos);
        const u64 here = get_field<u64>(node, id_at);
        if (here == row_id) return pos;
        pos = get_field<i64>(node, row_id < here ? left_at : right_at);
    }
    return no_node;
}

i64 select_node_i(const tree_core& rows, u64 rank) {
    if (rank + 1 == rows.size()) return max_node(rows);
    tree_cursor at(rows);
    at.seek_rank(rank);
    return at.pos();
}

}  // namespace vor::disk_adt
