#include "adt/tools/binary_tree.h"

#include <gtest/gtest.h>

using node = vor::adt::tree::binary_tree<int>;

namespace {

// Adds the missing nodes on a path of l and r. The last node gets the value.
void place(node& root, const char* path, int value) {
    node* n = &root;
    for (; *path; ++path) {
        node*& child = *path == 'l' ? n->left : n->right;
        if (!child) {
            child = new node;
            child->parent = n;
        }
        n = child;
    }
    n->value = value;
}

std::string levels(node& root) {
    std::string all;
    node* n;
    for (u64 depth = 0; (n = root.lst_ol(depth)); ++depth) {
        for (; n; n = n->lvl_next()) all += std::to_string(n->value) + " ";
        all += "/ ";
    }
    return all;
}

}  // namespace

TEST(binary_tree, walks_levels_past_gaps) {
    node root;
    place(root, "", 1);
    EXPECT_EQ(levels(root), "1 / ");
    place(root, "l", 2);
    place(root, "r", 3);
    place(root, "lr", 4);
    place(root, "rr", 5);
    place(root, "lrl", 6);
    place(root, "rrr", 7);
    place(root, "rrrl", 8);
    EXPECT_EQ(levels(root), "1 / 2 3 / 4 5 / 6 7 / 8 / ");
    root.clear();
    EXPECT_EQ(levels(root), "0 / ");
}
