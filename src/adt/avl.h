// avl_t: the balanced in-memory search tree of map and set, one element per node, no two equal.
//
// Elements never move to another node, so a node pointer, which is also the iterator, stays valid
// until its element is erased. Elements are ordered by order<E>. With S, every node stores the size
// of its subtree; such a tree only grows.
//
// Linking and balancing don't depend on the element type and are compiled once, in avl.cpp. A new
// element type adds only the descent, one new and one delete.

#pragma once

#include <type_traits>
#include <utility>

#include "adt/order.h"
#include "adt/types.h"

namespace vor::adt::tree::bst {

struct links {
    links* parent = nullptr;
    links* left = nullptr;
    links* right = nullptr;
    i8 balance = 0;  // height of left minus height of right
};

struct sized_links : links {
    u64 size = 1;  // nodes in the subtree, this one included
};

// Links the new leaf below parent and rebalances the tree.
void link_leaf(links*& root, links* leaf, links* parent, bool left);
void link_leaf(links*& root, sized_links* leaf, links* parent, bool left);

// Removes the node from the tree and clears its links.
void unlink(links*& root, links* node);

links* leftmost(links* node);
links* rightmost(links* node);
links* successor(links* node);

template <class E, bool S>
struct bstv1 : std::conditional_t<S, sized_links, links> {
    E value;

    template <class... Parts>
    explicit bstv1(Parts&&... parts) : value{std::forward<Parts>(parts)...} {}
    ~bstv1() { clear(); }
    bstv1(const bstv1&) = delete;
    bstv1& operator=(const bstv1&) = delete;

    // Frees both subtrees. No tree that fits in memory is 64 levels deep, so recursion is safe.
    void clear() {
        delete static_cast<bstv1*>(std::exchange(this->left, nullptr));
        delete static_cast<bstv1*>(std::exchange(this->right, nullptr));
        this->parent = nullptr;
    }
};

template <class E, bool S>
class avl_t {
public:
    using node = bstv1<E, S>;
    using ptr = node*;  // null is the end

    links* root = nullptr;
    u64 count = 0;  // maintained by map and set, not here

    constexpr avl_t() = default;
    avl_t(const avl_t&) = delete;
    avl_t& operator=(const avl_t&) = delete;
    ~avl_t() { clear(); }

    // Returns false, and changes nothing, if an equal element exists.
    bool insert(const E& element) {
        const place at = search(element);
        if (!at.found) add(at, element);
        return !at.found;
    }

    // key: an element, or anything that order<E> compares with one, such as a map's key.
    template <class K>
    ptr find(const K& key) const {
        return search(key).found;
    }

    template <class K>
    bool erase(const K& key) {
        const ptr it = find(key);
        return it && erase_ptr(it);
    }

    // The node must belong to this tree.
    bool erase_ptr(ptr it) {
        static_assert(!S, "trees that count their subtrees only grow");
        if (!root) return false;
        unlink(root, it);
        delete it;
        return true;
    }

    ptr begin() const { return static_cast<ptr>(leftmost(root)); }
    ptr last() const { return static_cast<ptr>(rightmost(root)); }
    static ptr next(ptr it) { return static_cast<ptr>(successor(it)); }

    // Doesn't reset count.
    void clear() { delete static_cast<ptr>(std::exchange(root, nullptr)); }

protected:
    // Where a key is, or where it would be linked.
    struct place {
        ptr found = nullptr;
        links* parent = nullptr;
        bool left = false;
    };

    template <class K>
    place search(const K& key) const {
        place at;
        for (links* n = root; n;) {
            const auto c = order<E>::cmp(key, static_cast<ptr>(n)->value);
            if (c == 0) {
                at.found = static_cast<ptr>(n);
                break;
            }
            at.parent = n;
            at.left = c < 0;
            n = at.left ? n->left : n->right;
        }
        return at;
    }

    template <class... Parts>
    ptr add(const place& at, Parts&&... parts) {
        const ptr made = new node(std::forward<Parts>(parts)...);
        link_leaf(root, made, at.parent, at.left);
        return made;
    }
};

}  // namespace vor::adt::tree::bst
