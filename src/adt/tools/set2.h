// set2: entries {id, text}, found by either key. Neither key need be unique, only the pair.
//
//   set2<u16, xstring_view> names;
//   names.insert({3, "rule"});
//   names.by_id.find(3)->value->text;
//
// Each index is a tree (avl.h) that keeps entries with equal keys in insertion order.

#pragma once

#include <memory>

#include "adt/avl.h"

namespace vor::adt {

// An entry as seen by the index on one of its members.
template <class Entry, auto member>
struct indexed {
    std::shared_ptr<const Entry> entry;

    const Entry* operator->() const { return entry.get(); }
    const auto& key() const { return (*entry).*member; }
};

template <class Entry, auto member>
struct order<indexed<Entry, member>> {
    using element = indexed<Entry, member>;

    template <class Key>
    static i64 cmp(const Key& key, const element& b) {
        return order<std::remove_cvref_t<decltype(b.key())>>::cmp(key, b.key());
    }
    // A new entry goes after those with the same key.
    static i64 cmp(const element& a, const element& b) { return cmp(a.key(), b) < 0 ? -1 : 1; }
};

template <class K1, class K2>
class set2 {
public:
    struct tp2 {
        K1 id;
        K2 text;
    };

    tree::bst::avl_t<indexed<tp2, &tp2::id>, false> by_id;
    tree::bst::avl_t<indexed<tp2, &tp2::text>, false> by_text;
    u64 count = 0;

    // Does nothing if an entry with the same id and text exists.
    void insert(const tp2& entry) {
        if (holds(by_id.root, entry)) return;
        const auto copy = std::make_shared<const tp2>(entry);
        by_id.insert({copy});
        by_text.insert({copy});
        ++count;
    }

private:
    // Either subtree of an entry can contain others with the same id.
    static bool holds(tree::bst::links* n, const tp2& entry) {
        if (!n) return false;
        const tp2& here = *static_cast<typename decltype(by_id)::ptr>(n)->value.entry;
        const i64 c = order<K1>::cmp(entry.id, here.id);
        return (c == 0 && order<K2>::cmp(entry.text, here.text) == 0) ||
               (c <= 0 && holds(n->left, entry)) || (c >= 0 && holds(n->right, entry));
    }
};

}  // namespace vor::adt
