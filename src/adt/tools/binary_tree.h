// A binary tree without an order of its own: the caller links every node, parent pointers included.
// To visit it level by level:
//
//   for (u64 depth = 0; auto* n = root->lst_ol(depth); ++depth)
//       for (; n; n = n->lvl_next()) use(n->value);

#pragma once

#include <utility>

#include "adt/types.h"

namespace vor::adt::tree {

// A node. It owns its children and so the whole tree below it.
template <class T>
struct binary_tree {
    binary_tree* parent = nullptr;
    binary_tree* left = nullptr;
    binary_tree* right = nullptr;
    T value{};

    binary_tree() = default;
    binary_tree(const binary_tree&) = delete;
    binary_tree& operator=(const binary_tree&) = delete;
    ~binary_tree() { clear(); }

    // Frees both subtrees and resets the node, its parent pointer included.
    void clear() {
        delete std::exchange(left, nullptr);
        delete std::exchange(right, nullptr);
        parent = nullptr;
        value = T{};
    }

    // The leftmost node `depth` levels below, null when the tree isn't that deep.
    binary_tree* lst_ol(u64 depth) {
        if (depth == 0) return this;
        binary_tree* const found = left ? left->lst_ol(depth - 1) : nullptr;
        return found || !right ? found : right->lst_ol(depth - 1);
    }

    // The next node to the right on the same level of the whole tree, null after the last.
    binary_tree* lvl_next() {
        u64 depth = 0;
        for (binary_tree* n = this; n->parent; n = n->parent, ++depth) {
            binary_tree* const side = n->parent->left == n ? n->parent->right : nullptr;
            if (binary_tree* const found = side ? side->lst_ol(depth) : nullptr) return found;
        }
        return nullptr;
    }
};

}  // namespace vor::adt::tree
