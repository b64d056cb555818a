#include "disk_adt/tree_reads.h"

#include <algorithm>

#include "util/threshold.h"

namespace vor::disk_adt {

namespace {

util::threshold near_by{"rows that are stepped over", 8, 1};
util::threshold large_file{"bytes of a file whose rows are read alone", 32 << 20, 200};
util::threshold most_looks{"places where a row is looked for", 4, 1};
util::threshold most_strangers{"homes without their row before a lookup gives them up", 8, 1};

// The number of nodes in a subtree of a row tree.
u64 size_of(const tree_core& rows, i64 top) {
    return top == no_node ? 0 : get_field<u64>(rows.store().view(top), subtree_size_at);
}

// The outermost node on one side. If its link on that side was lost, its subtree size is too large.
i64 edge(const tree_core& tree, u64 side) {
    i64 last = no_node;
    for (i64 pos = tree.root(); pos != no_node;) {
        last = pos;
        pos = tree.child(pos, side);
    }
    if (last == no_node || !tree.layout().sized) return last;
    const i64 other = tree.child(last, side == left_at ? right_at : left_at);
    if (size_of(tree, last) != 1 + size_of(tree, other)) tree.store().report_damage();
    return last;
}

}  // namespace

i64 min_node(const tree_core& tree) {
    return edge(tree, left_at);
}
i64 max_node(const tree_core& tree) {
    return edge(tree, right_at);
}

u64 last_row_id(const tree_core& rows) {
    constexpr u64 most_rows = ~u64{0} >> 1;
    u8 node[longest_node];
    u64 id = 0;
    for (i64 parent = no_node, pos = rows.root(); pos != no_node;) {
        rows.store().copy(pos, node);
        const u64 next = get_field<u64>(node, rows.layout().entry_at());
        if (get_field<i64>(node, parent_at) != parent || next <= id || next > most_rows) {
            rows.store().report_damage();
            break;
        }
        id = next;
        parent = pos;
        pos = get_field<i64>(node, right_at);
    }
    return id;
}

row_lookup::row_lookup(const tree_core& rows)
    : rows(rows),
      at(rows),
      homes(disk_adt::homes(rows)),
      is_large(homes * rows.layout().rec_len() > large_file) {}

const u8* row_lookup::search(u64 row_id, bool alone) {
    neighbours = 0;
    if (!homes || strangers == most_strangers) return walk_to(row_id);
    if (pace.is_due()) {
        rows.store().ease();
        started = false;
    }
    const u64 reads_before = rows.store().reads();
    const bool has_home = row_id - 1 < homes;
    if (has_home && rows.values().find(rows, homes, row_id, alone, room)) return last = room;
    const u8* entry = look_for(row_id, alone);
    if (alone) rows.values().has_read(rows.store().reads() - reads_before);
    if (!entry) {
        ++strangers;
        return walk_to(row_id);
    }
    strangers = 0;
    return last = entry;
}

// When a new row reuses a deleted one's slot, all later rows lie one slot before their homes. Any
// row found there tells how far ahead it lies itself, which soon leads to the wanted one. `ahead`
// is written only when it was wrong: if every row set it, the processor could not look for the next
// one before this one has come from memory.
const u8* row_lookup::look_for(u64 row_id, bool alone) {
    for (u64 looks = most_looks; looks; --looks) {
        const u64 home = std::min(row_id - 1 - ahead, homes - 1) + 1;
        const i64 pos = home_of(rows, home);
        const u8* node = alone && is_large ? rows.look(pos, room) : rows.store().view(pos);
        const u8* entry = node + rows.layout().entry_at();
        const u64 there = get_field<u64>(entry, 0);
        if (there < home || there - home >= row_id) break;
        if (there != row_id) {
            ahead = there - home;
            continue;
        }
        if (node != room) neighbours = rows.store().behind(pos);
        return entry;
    }
    return nullptr;
}

// The cursor is at the first row whose id isn't below the last one wanted. The next one is often
// only a few steps away.
const u8* row_lookup::walk_to(u64 row_id) {
    const auto id = [&] { return get_field<u64>(at.entry(), 0); };
    for (u32 i = 0; started && i < near_by && at.entry() && id() < row_id; ++i) {
        const u64 before = id();
        at.next();
        if (at.entry() && id() <= before) rows.store().report_damage();
    }
    if (!started || (at.entry() && id() < row_id)) {
        at.seek([&](const u8* entry) { return get_field<u64>(entry, 0) >= row_id; });
        started = true;
    }
    return at.entry() && id() == row_id ? at.entry() : nullptr;
}

i64 select_node_i(const tree_core& rows, u64 rank) {
    if (rank + 1 == rows.size()) return max_node(rows);
    tree_cursor at(rows);
    at.seek_rank(rank);
    return at.pos();
}

// Whether the row ids are 1 to size().
static bool is_gapless(const tree_core& rows) {
    return row_id_at(rows, min_node(rows)) == 1 && row_id_at(rows, max_node(rows)) == rows.size();
}

u64 rank_of(const tree_core& rows, u64 row_id) {
    if (row_id && row_id <= rows.size() && is_gapless(rows)) return row_id - 1;
    u64 before = 0;
    for (i64 parent = no_node, pos = rows.root(); pos != no_node;) {
        const u8* node = rows.follow(parent, pos);
        if (!node) break;
        parent = pos;
        const bool is_before = get_field<u64>(node, rows.layout().entry_at()) < row_id;
        const i64 left = get_field<i64>(node, left_at);
        pos = is_before ? get_field<i64>(node, right_at) : left;
        if (is_before) before += 1 + size_of(rows, left);
    }
    return before;
}

void range(const tree_core& rows, u64 from, u64 to, adt::vector<u64>& out) {
    const u64 size = rows.size();
    if (from >= size || from > to) return;
    const u64 count = std::min(to, size - 1) - from + 1;

    adt::vector<u64> found;
    found.reserve_raw(count);
    if (is_gapless(rows)) {
        while (found.size < count) found.push_back(from + found.size + 1);
    } else {
        tree_cursor at(rows);
        u64 last = 0;
        for (at.seek_rank(from); found.size < count && at.entry(); at.next()) {
            const u64 id = get_field<u64>(at.entry(), 0);
            if (id <= last) return rows.store().report_damage();
            found.push_back(last = id);
        }
        if (found.size < count) return rows.store().report_damage();
    }
    out.swap(found);
}

}  // namespace vor::disk_adt
