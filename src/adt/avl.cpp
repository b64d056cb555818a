#include "adt/avl.h"

namespace vor::adt::tree::bst {

namespace {

constexpr i8 lh = +1;  // left side higher
constexpr i8 rh = -1;  // right side higher

// The pointer to child, in its parent or root.
links*& link_to(links*& root, links* parent, links* child) {
    if (!parent) return root;
    return parent->left == child ? parent->left : parent->right;
}

u64 size_of(const links* n) {
    return n ? static_cast<const sized_links*>(n)->size : 0;
}

// Rotates n, the child on side `from`, above its parent. The caller updates the balances.
template <bool sized, links* links::*from, links* links::*to>
void rotate(links*& root, links* n) {
    links* const parent = n->parent;
    links* const inner = n->*to;

    link_to(root, parent->parent, parent) = n;
    n->parent = parent->parent;
    n->*to = parent;
    parent->parent = n;
    parent->*from = inner;
    if (inner) inner->parent = parent;

    if constexpr (sized) {
        static_cast<sized_links*>(n)->size = size_of(parent);
        static_cast<sized_links*>(parent)->size =
            1 + size_of(parent->left) + size_of(parent->right);
    }
}

template <bool sized>
void rot_r(links*& root, links* n) {
    rotate<sized, &links::left, &links::right>(root, n);
}

template <bool sized>
void rot_l(links*& root, links* n) {
    rotate<sized, &links::right, &links::left>(root, n);
}

// Rebalances a node whose balance is 2 or -2 and returns the node that takes its place. If that
// one's balance is 0, the subtree has become a level lower.
template <bool sized>
links* reblance(links*& root, links* n) {
    const i8 lean = n->balance > 0 ? lh : rh;
    links* const child = lean == lh ? n->left : n->right;

    if (child->balance != -lean) {
        lean == lh ? rot_r<sized>(root, child) : rot_l<sized>(root, child);
        n->balance = static_cast<i8>(lean - child->balance);
        child->balance = static_cast<i8>(child->balance - lean);
        return child;
    }

    links* const inner = lean == lh ? child->right : child->left;
    if (lean == lh) {
        rot_l<sized>(root, inner);
        rot_r<sized>(root, inner);
    } else {
        rot_r<sized>(root, inner);
        rot_l<sized>(root, inner);
    }
    n->balance = inner->balance == lean ? static_cast<i8>(-lean) : i8{0};
    child->balance = inner->balance == -lean ? lean : i8{0};
    inner->balance = 0;
    return inner;
}

void hang(links*& root, links* leaf, links* parent, bool left) {
    leaf->parent = parent;
    if (!parent) {
        root = leaf;
    } else {
        (left ? parent->left : parent->right) = leaf;
    }
}

template <bool sized>
void balance_after_insert(links*& root, links* leaf) {
    for (links *child = leaf, *n = leaf->parent; n; child = n, n = n->parent) {
        n->balance = static_cast<i8>(n->balance + (n->left == child ? lh : rh));
        if (n->balance == 0) return;
        if (n->balance != lh && n->balance != rh) {
            reblance<sized>(root, n);
            return;
        }
    }
}

// n has lost a level on one side.
void balance_after_erase(links*& root, links* n, bool left) {
    while (n) {
        n->balance = static_cast<i8>(n->balance - (left ? lh : rh));
        if (n->balance != 0 && n->balance != lh && n->balance != rh) n = reblance<false>(root, n);
        if (n->balance != 0) return;
        left = n->parent && n->parent->left == n;
        n = n->parent;
    }
}

void adopt_children(links* n) {
    if (n->left) n->left->parent = n;
    if (n->right) n->right->parent = n;
}

// Swaps the positions of upper and lower, a node of upper's subtree.
void swap_ptr(links*& root, links* lower, links* upper) {
    link_to(root, upper->parent, upper) = lower;
    if (lower->parent == upper) {
        // The swap would link each to itself: set both links to what they must be afterwards.
        link_to(root, upper, lower) = upper;
        lower->parent = lower;
    } else {
        link_to(root, lower->parent, lower) = upper;
    }
    std::swap(*lower, *upper);
    adopt_children(lower);
    adopt_children(upper);
}

}  // namespace

void link_leaf(links*& root, links* leaf, links* parent, bool left) {
    hang(root, leaf, parent, left);
    balance_after_insert<false>(root, leaf);
}

void link_leaf(links*& root, sized_links* leaf, links* parent, bool left) {
    hang(root, leaf, parent, left);
    for (links* n = parent; n; n = n->parent) ++static_cast<sized_links*>(n)->size;
    balance_after_insert<true>(root, leaf);
}

void unlink(links*& root, links* node) {
    // Swapped with its neighbour on the higher side, it has at most one child, a leaf.
    if (node->left || node->right) {
        swap_ptr(root, node->balance < 0 ? leftmost(node->right) : rightmost(node->left), node);
    }
    links* const child = node->left ? node->left : node->right;
    links* const parent = node->parent;
    const bool left = parent && parent->left == node;

    link_to(root, parent, node) = child;
    if (child) child->parent = parent;
    *node = links();
    balance_after_erase(root, parent, left);
}

links* leftmost(links* node) {
    while (node && node->left) node = node->left;
    return node;
}

links* rightmost(links* node) {
    while (node && node->right) node = node->right;
    return node;
}

links* successor(links* node) {
    if (node->right) return leftmost(node->right);
    while (node->parent && node->parent->right == node) node = node->parent;
    return node->parent;
}

}  // namespace vor::adt::tree::bst
