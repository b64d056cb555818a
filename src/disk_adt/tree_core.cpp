#include "disk_adt/tree_core.h"

#include <bit>

#include "disk_adt/tree_cursor.h"
#include "util/settings.h"
#include "util/threshold.h"

namespace vor::disk_adt {

namespace {

constexpr u64 other_side(u64 side) {
    return side == left_at ? right_at : left_at;
}

// What a node's balance gains when its left or right side grows by a level.
constexpr i8 weight(u64 side) {
    return side == left_at ? 1 : -1;
}

}  // namespace

tree_core::tree_core(std::unique_ptr<node_store> store, node_layout layout, u16 cache_depth)
    : store_(std::move(store)), layout_(layout), cache_depth(cache_depth) {
    store_->keep_levels(cache_depth);
    reload();
}

u64 tree_core::size() const {
    if (root() == no_node) return 0;
    const u64 size = get_field<u64>(store_->view(root()), subtree_size_at), most = store_->slots();
    if (size <= most) return size;
    store_->report_damage();
    return most;  // callers can allocate room for that many
}

void tree_core::set_balance(i64 pos, i8 balance) {
    set_field(store_->edit(pos), layout_.balance_at(), balance);
}

void tree_core::set_link(i64 pos, u64 link, i64 to) {
    set_field(store_->edit(pos), link, to);
}

u64 tree_core::side_of(i64 parent, i64 child) const {
    return get_field<i64>(store_->view(parent), left_at) == child ? left_at : right_at;
}

// Whether the record is a node of the tree: the way up leads to the root, each parent linking to
// its child. One link alone proves little: nodes removed together still name each other.
bool tree_core::is_linked(i64 pos) const {
    for (u32 level = 0; level < tree_cursor::max_height; ++level) {
        const i64 parent = p_node(pos);
        if (parent == no_node) return root() == pos;
        if (get_field<i64>(store_->view(parent), side_of(parent, pos)) != pos) return false;
        pos = parent;
    }
    return true;  // a damaged tree
}

// Recomputes the subtree size of a row tree's node from its children.
void tree_core::update_size(i64 pos) {
    if (!layout_.sized) return;
    u64 size = 1;
    for (u64 side : {left_at, right_at}) {
        const i64 child = get_field<i64>(store_->view(pos), side);
        if (child != no_node) size += get_field<u64>(store_->view(child), subtree_size_at);
    }
    set_field(store_->edit(pos), subtree_size_at, size);
}

void tree_core::attach(i64 parent, u64 side, const void* entry) {
    u8 record[longest_node];
    set_field(record, parent_at, parent);
    set_field(record, left_at, no_node);
    set_field(record, right_at, no_node);
    if (layout_.sized) set_field(record, subtree_size_at, u64{1});
    std::memcpy(record + layout_.entry_at(), entry, layout_.entry_size);
    set_field(record, layout_.balance_at(), i8{0});
    // A damaged free-slot file must not hand out a node that is in use.
    const i64 freed = store_->next_free();
    if (freed != no_node && is_linked(freed)) store_->forget_free();
    const i64 leaf = store_->alloc(record);

    if (parent == no_node) {
        store_->set_root(leaf);
        return;
    }
    set_link(parent, side, leaf);

    // Upwards until no more heights change; in a row tree, every ancestor counts the leaf.
    bool grown = true;
    for (i64 pos = parent; pos != no_node && (grown || layout_.sized);) {
        u8* node = store_->edit(pos);
        if (layout_.sized) {
            set_field(node, subtree_size_at, get_field<u64>(node, subtree_size_at) + 1);
        }
        if (grown) {
            const i8 balance = get_field<i8>(node, layout_.balance_at()) + weight(side);
            set_field(node, layout_.balance_at(), balance);
            grown = balance == 1 || balance == -1;
            pos = reblance(pos);
        }
        const i64 child = pos;
        pos = p_node(child);
        if (grown && pos != no_node) side = side_of(pos, child);
    }
}

void tree_core::remove(i64 pos) {
    // Entries move, not nodes: the next or previous one fills the gap, until the gap is at a leaf.
    for (;;) {
        u64 side = balance(pos) < 0 ? right_at : left_at;
        i64 next = child(pos, side);
        if (next == no_node) {
            side = other_side(side);
            next = child(pos, side);
        }
        if (next == no_node) break;

        const u64 inwards = other_side(side);
        for (i64 below; (below = child(next, inwards)) != no_node;) {
            next = below;
        }
        u8* to = store_->edit(pos) + layout_.entry_at();
        const u8* from = store_->view(next) + layout_.entry_at();
        std::memcpy(to, from, layout_.entry_size);
        pos = next;
    }
    del_last(pos);
}

void tree_core::overwrite(i64 pos, const void* entry) {
    std::memcpy(store_->edit(pos) + layout_.entry_at(), entry, layout_.entry_size);
}

// The pivot takes the place of its parent, whose `side` child it is; the parent goes down.
void tree_core::rotate(i64 pivot, u64 side) {
    const u64 other = other_side(side);
    const i64 down = p_node(pivot);
    const i64 top = p_node(down);
    const i64 middle = child(pivot, other);

    set_link(down, side, middle);
    set_link(down, parent_at, pivot);
    if (middle != no_node) set_link(middle, parent_at, down);
    set_link(pivot, other, down);
    set_link(pivot, parent_at, top);
    if (top == no_node) {
        store_->set_root(pivot);
    } else {
        set_link(top, side_of(top, down), pivot);
    }
    update_size(down);
    update_size(pivot);
}

// Rebalances a node whose sides differ by two levels and returns the node that takes its place. Its
// balance is 0 when the subtree has become one level lower.
i64 tree_core::reblance(i64 pos) {
    if (balance(pos) != 2 && balance(pos) != -2) return pos;
    const i8 high = balance(pos) / 2;  // +1: the left side is too high, -1: the right side
    const i64 child = high > 0 ? l_node(pos) : r_node(pos);
    if (child == no_node) return pos;  // a damaged tree

    if (balance(child) != -high) {
        const i8 rest = balance(child) == 0 ? high : 0;  // balance 0: only after an erase
        high > 0 ? rot_r(child) : rot_l(child);
        set_balance(child, -rest);
        set_balance(pos, rest);
        return child;
    }

    const i64 inner = high > 0 ? r_node(child) : l_node(child);
    if (inner == no_node) return pos;
    const i8 leaning = balance(inner) * high;  // +1: to the child's side
    high > 0 ? (rot_l(inner), rot_r(inner)) : (rot_r(inner), rot_l(inner));
    set_balance(child, leaning < 0 ? high : 0);
    set_balance(pos, leaning > 0 ? -high : 0);
    set_balance(inner, 0);
    return inner;
}

void tree_core::del_last(i64 leaf) {
    const i64 parent = p_node(leaf);
    free(leaf);
    if (parent == no_node) {
        store_->set_root(no_node);
        return;
    }
    const u64 side = side_of(parent, leaf);
    set_link(parent, side, no_node);
    fm_p_after_del(parent, side);
}

// Upwards from a node whose `side` has become one level lower, until no more heights change; in a
// row tree, every ancestor counts one entry less.
void tree_core::fm_p_after_del(i64 pos, u64 side) {
    bool lower = true;
    while (pos != no_node && (lower || layout_.sized)) {
        u8* node = store_->edit(pos);
        if (layout_.sized) {
            set_field(node, subtree_size_at, get_field<u64>(node, subtree_size_at) - 1);
        }
        if (lower) {
            const i8 now = get_field<i8>(node, layout_.balance_at()) - weight(side);
            set_field(node, layout_.balance_at(), now);
            pos = reblance(pos);
            lower = balance(pos) == 0;
        }
        const i64 child = pos;
        pos = p_node(child);
        if (lower && pos != no_node) side = side_of(pos, child);
    }
}

bool tree_core::clear() {
    const i64 top = root();
    if (top == no_node) return true;
    operation op(*store_);
    store_->set_root(no_node);
    u64 freed = 0;
    clear(top, freed);
    return op.commit();
}

// Frees a subtree, its top last.
void tree_core::clear(i64 pos, u64& freed) {
    const i64 left = l_node(pos);
    const i64 right = r_node(pos);
    if (left != no_node) clear(left, freed);
    if (right != no_node) clear(right, freed);
    free(pos);
    if (++freed % frame_pool::between_looks == 0) store_->ease();
}

// Marks a row tree's node as freed: no row has the id 0.
void tree_core::free(i64 pos) {
    if (layout_.sized) set_field(store_->edit(pos), layout_.entry_at(), u64{0});
    store_->free(pos);
}

bool tree_core::erase_rows(const row_set& gone) {
    operation op(*store_);
    adt::vector<i64> staying;
    staying.reserve_exact(store_->slots());
    tree_cursor at(*this);
    for (at.seek_first(); at.entry(); at.next()) {
        if (gone.has(get_field<u64>(at.entry(), 0))) {
            free(at.pos());
        } else {
            staying.push_back(at.pos());
        }
    }
    store_->set_root(link(staying.data, staying.size, no_node));
    return op.commit();
}

// Links nodes whose entries are in order into a balanced tree and returns its top: the lower middle
// one, as in a tree that is built at once.
i64 tree_core::link(const i64* nodes, u64 n, i64 parent) {
    if (n == 0) return no_node;
    const u64 before = (n - 1) / 2;
    const u64 behind = n - 1 - before;
    const i64 top = nodes[before];
    const i64 left = link(nodes, before, top);
    const i64 right = link(nodes + before + 1, behind, top);
    if (std::bit_width(n) + 1 == std::bit_width<u64>(frame_pool::between_looks)) store_->ease();

    u8* node = store_->edit(top);
    set_field(node, parent_at, parent);
    set_field(node, left_at, left);
    set_field(node, right_at, right);
    if (layout_.sized) set_field(node, subtree_size_at, n);
    const i8 balance = static_cast<i8>(std::bit_width(before) - std::bit_width(behind));
    set_field(node, layout_.balance_at(), balance);
    return top;
}

const u8* tree_core::look(i64 pos, u8* room) const {
    const u64 block = static_cast<u64>(pos) / frame_pool::frame_len;
    if (block / 64 >= looked_at.size) looked_at.resize(block / 64 + 1);
    const u64 before =
        std::exchange(looked_at[block / 64], looked_at[block / 64] | 1ul << block % 64);
    if (before >> block % 64 & 1) return store_->view(pos);
    store_->copy(pos, room);
    return room;
}

void tree_core::reload() {
    if (util::auto_cache) cache(util::auto_cache_ratio);
}

void tree_core::cache(float ratio) {
    // An absurd ratio doesn't fit a number of levels: it loads none.
    const float levels = static_cast<float>(cache_depth) * ratio;
    if (!(levels >= -2147483648.0f && levels < 2147483648.0f)) return;
    const u16 limit = static_cast<u16>(static_cast<i32>(levels));
    if (root() != no_node) traverse_cache_util_k(root(), 1, limit);
}

// Makes the store load the nodes down to the level `limit`. Deeper ones are left until needed: many
// tables open a fourth faster this way. Stops when memory is short: what others have loaded is
// worth more than what may be needed.
void tree_core::traverse_cache_util_k(i64 pos, u16 level, u16 limit) {
    if (level >= limit || !frame_pool::has_room()) return;
    for (i64 child : {l_node(pos), r_node(pos)})
        if (child != no_node) traverse_cache_util_k(child, level + 1, limit);
}

u64 row_id_at(const tree_core& tree, i64 pos) {
    return get_field<u64>(tree.store().view(pos), tree.layout().entry_at());
}

u64 homes(const tree_core& rows) {
    node_store& store = rows.store();
    const u64 freed = store.free_count(), all = rows.size() + freed;
    // The oldest on the stack is reused last: if it is marked, all are.
    const bool are_marked = !freed || row_id_at(rows, store.free_at(0)) == 0;
    return store.has_slots(all) && are_marked ? all : 0;
}

i64 find_node(const tree_core& rows, u64 row_id) {
    if (row_id - 1 < homes(rows) && row_id_at(rows, home_of(rows, row_id)) == row_id)
        return home_of(rows, row_id);
    for (i64 parent = no_node, pos = rows.root(); pos != no_node;) {
        const u8* node = rows.follow(parent, pos);
        if (!node) break;
        const u64 here = get_field<u64>(node, rows.layout().entry_at());
        if (here == row_id) return pos;
        parent = pos;
        pos = get_field<i64>(node, row_id < here ? left_at : right_at);
    }
    return no_node;
}

}  // namespace vor::disk_adt
