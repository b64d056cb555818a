#include "disk_adt/tree_cursor.h"

namespace vor::disk_adt {

tree_cursor::tree_cursor(const tree_core& tree, order by)
    : tree(tree),
      entry_at(tree.layout().entry_at()),
      near(by == order::ascending ? left_at : right_at),
      far(by == order::ascending ? right_at : left_at) {}

void tree_cursor::seek_rank(u64 i) {
    depth = 0;
    for (i64 parent = no_node, pos = tree.root(); pos != no_node;) {
        const u8* node = tree.follow(parent, pos);
        if (!node) return;
        parent = pos;
        const i64 left = get_field<i64>(node, left_at);
        const u64 before = left == no_node ? 0 : get_field<u64>(view(left), subtree_size_at);
        if (i > before) {
            i -= before + 1;
            pos = get_field<i64>(node, right_at);
            continue;
        }
        push(pos, node);
        if (i == before) return;
        pos = left;
    }
}

void tree_cursor::next() {
    leap([](const u8*) { return true; });
}

// Lets the store give memory back in a long walk, then looks up again the nodes still needed.
void tree_cursor::look_at_memory() {
    is_due = false;
    if (++looks % 16 && !frame_pool::is_full()) return;
    tree.store().ease();
    for (u32 i = 0; i < depth; ++i) stack[i].node = view(stack[i].pos);
}

}  // namespace vor::disk_adt
