// map: keys with values, in the order of order<K>. The iterator is a node pointer, null is the end:
//
//   for (auto it = m.begin(); it; it = m.next(it)) use(it->value.first, it->value.second);
//
// It is good until its key is erased. count is the number of keys, and the map alone writes it.
// find and erase take whatever order<K> compares: a map of xstring is searched with a view.

#pragma once

#include "adt/avl.h"

namespace vor::adt {

template <class K, class V>
struct map_pair {
    K first{};
    V second{};
};

template <class K, class V>
struct order<map_pair<K, V>> {
    template <class Key>
    static auto cmp(const Key& key, const map_pair<K, V>& b) {
        return order<K>::cmp(key, b.first);
    }
};

template <class K, class V>
class map : public tree::bst::avl_t<map_pair<K, V>, false> {
    using tree = tree::bst::avl_t<map_pair<K, V>, false>;

public:
    using pair = map_pair<K, V>;
    using iterator = typename tree::ptr;

    // False, and the stored value stays, when the key is there.
    bool insert(const K& key, const V& value) {
        const auto at = this->search(key);
        if (at.found) return false;
        add(at, key, value);
        return true;
    }

    // The value of the key, default-made when the key is new.
    V& insert_or_assign(const K& key) {
        const auto at = this->search(key);
        return (at.found ? at.found : add(at, key))->value.second;
    }

    V& insert_or_assign(const K& key, const V& value) {
        const auto at = this->search(key);
        if (!at.found) return add(at, key, value)->value.second;
        return at.found->value.second = value;
    }

    template <class Key>
    bool erase(const Key& key) {
        const iterator it = this->find(key);
        erase(it);
        return it != nullptr;
    }

    // Returns the successor; the end stays the end.
    iterator erase(iterator it) {
        if (!it) return nullptr;
        const iterator after = this->next(it);
        this->erase_ptr(it);
        --this->count;
        return after;
    }

    void clear() {
        tree::clear();
        this->count = 0;
    }

private:
    template <class... Parts>
    iterator add(const typename tree::place& at, const Parts&... parts) {
        const iterator made = tree::add(at, parts...);
        ++this->count;
        return made;
    }
};

}  // namespace vor::adt
