// Small tables that only grow. trie_v0 finds the longest of its keys that a text begins with,
// trie_map finds the value of a key, hash_map_v2 is a table indexed by its keys.
//
// Every trie node with children has an array of pointers; a search reads one pointer per byte.

#pragma once

#include <cstring>
#include <memory>

#include "adt/types.h"

namespace vor::adt {

// lo and hi: the lowest and the highest byte allowed in a key.
template <class V, u32 lo, u32 hi>
struct trie_node {
    bool terminal = false;  // a key ends here
    std::unique_ptr<std::unique_ptr<trie_node>[]> children;
    std::unique_ptr<V> value;

    const trie_node* child(unsigned char byte) const {
        return children && byte >= lo && byte <= hi ? children[byte - lo].get() : nullptr;
    }

    // The node where the key ends, created if missing. Null for an empty key or one with a byte
    // outside [lo, hi].
    trie_node* reach(const unsigned char* key, u64 n) {
        for (u64 i = 0; i < n; ++i)
            if (key[i] < lo || key[i] > hi) return nullptr;
        trie_node* at = this;
        for (u64 i = 0; i < n; ++i) {
            if (!at->children) {
                at->children = std::make_unique<std::unique_ptr<trie_node>[]>(hi - lo + 1);
            }
            auto& next = at->children[key[i] - lo];
            if (!next) next = std::make_unique<trie_node>();
            at = next.get();
        }
        return n ? at : nullptr;
    }
};

template <class K, u32 lo, u32 hi>
class trie_v0 {
public:
    void insert(const K* key, const u64& n) {
        if (auto* at = root.reach(key, n)) at->terminal = true;
    }

    // Length of the longest key that the text begins with, 0 when there is none.
    u64 max_match(const K* text, const u64& n) const {
        u64 longest = 0;
        const node* at = &root;
        for (u64 i = 0; i < n && (at = at->child(text[i])); ++i)
            if (at->terminal) longest = i + 1;
        return longest;
    }

private:
    struct nothing {};
    using node = trie_node<nothing, lo, hi>;
    node root;
};

template <class V, u32 lo, u32 hi>
class trie_map {
public:
    using node = trie_node<V, lo, hi>;

    // An existing key keeps its value.
    void insert(const char* key, const u64& n, const V& v) {
        node* const at = root.reach(reinterpret_cast<const unsigned char*>(key), n);
        if (!at || at->terminal) return;
        at->value = std::make_unique<V>(v);
        at->terminal = true;
    }
    void insert(const char* key, const V& v) { insert(key, std::strlen(key), v); }

    // The node that holds the value of the key, or null.
    const node* find_ptr(const char* key, const u64& n) const {
        const node* at = &root;
        for (u64 i = 0; i < n && at; ++i) at = at->child(static_cast<unsigned char>(key[i]));
        return at && at->terminal ? at : nullptr;
    }

private:
    node root;
};

template <class K, class V>
class hash_map_v2 {
public:
    const u64 slots;

    explicit hash_map_v2(u64 slots)
        : slots(slots), table(std::make_unique<std::unique_ptr<V>[]>(slots)) {}

    // Overwrites. A key beyond the slots is ignored.
    void insert_or_assign(const K& key, const V& v) {
        if (key >= slots) return;
        if (auto& cell = table[key]) {
            *cell = v;
        } else {
            cell = std::make_unique<V>(v);
        }
    }

    V* find(const K& key) const { return key < slots ? table[key].get() : nullptr; }

private:
    std::unique_ptr<std::unique_ptr<V>[]> table;
};

}  // namespace vor::adt
