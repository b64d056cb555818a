// tree_files: one tree's files in a directory of their own.
//
// tree_check: walks a whole tree and reports what is wrong with it: order, links, balances, sizes,
// and record slots that are not exactly once in the tree or on the free stack.

#pragma once

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "disk_adt/avl_t.h"
#include "temp_dir.h"

namespace vor::disk_adt {

struct tree_files {
    std::unique_ptr<temp_dir> own;
    const temp_dir& dir;
    journal log;

    tree_files() : own(new temp_dir), dir(*own) { open_log(); }
    explicit tree_files(const temp_dir& dir) : dir(dir) { open_log(); }

    std::unique_ptr<node_store> open(u64 rec_len) {
        auto store = node_store::open_store(log, dir / "t.dt", dir / "t.us", rec_len);
        EXPECT_TRUE(store);
        return store;
    }

private:
    void open_log() { EXPECT_TRUE(log.open(dir / "meta.undo.log")); }
};

template <class E, bool sized>
class tree_check {
public:
    explicit tree_check(const avl_t<E, sized>& tree) : tree(tree) {}

    // The entries in order.
    std::vector<E> entries;

    testing::AssertionResult is_sound() {
        u64 size;
        height(tree.root(), no_node, size);
        for (u64 i = 1; i < entries.size(); ++i) {
            if (!adt::key_less(entries[i - 1], entries[i])) fault << "order at entry " << i << "; ";
        }
        node_store& store = tree.store();
        for (u64 k = 0; k < store.free_count(); ++k) visit(store.free_at(k), "free");
        if (seen.size() != store.slots()) {
            fault << seen.size() << " of " << store.slots() << " slots accounted for; ";
        }
        const std::string text = fault.str();
        return text.empty() ? testing::AssertionSuccess() : testing::AssertionFailure() << text;
    }

private:
    void visit(i64 pos, const char* where) {
        if (!seen.insert(pos).second) fault << where << " node " << pos << " seen twice; ";
        const u64 slot = static_cast<u64>(pos) / tree.rec_len;
        if (slot >= tree.store().slots() || slot * tree.rec_len != static_cast<u64>(pos)) {
            fault << where << " node " << pos << " is no record; ";
        }
    }

    int height(i64 pos, i64 parent, u64& size) {
        size = 0;
        if (pos == no_node || seen.size() > tree.store().slots()) return 0;
        visit(pos, "tree");
        if (tree.p_node(pos) != parent) fault << "parent of " << pos << "; ";

        u64 left_size, right_size;
        const int left = height(tree.l_node(pos), pos, left_size);
        const u8* node = tree.store().view(pos);
        E entry;
        get_entry(node + tree.layout().entry_at(), entry);
        entries.push_back(entry);
        const int right = height(tree.r_node(pos), pos, right_size);

        size = left_size + right_size + 1;
        node = tree.store().view(pos);
        if (sized && get_field<u64>(node, subtree_size_at) != size)
            fault << "size of " << pos << "; ";
        const int balance = get_field<i8>(node, tree.layout().balance_at());
        if (balance != left - right || balance < -1 || balance > 1) {
            fault << "balance " << balance << " of " << pos << " over " << left << "/" << right
                  << "; ";
        }
        return std::max(left, right) + 1;
    }

    const avl_t<E, sized>& tree;
    std::set<i64> seen;
    std::ostringstream fault;
};

}  // namespace vor::disk_adt
