// map: keys with values, in the order of order<K>. The iterator is a node pointer, null is the end:
//
//   for (auto it = m.begin(); it; it = m.next(it)) use(it->value.first, it->value.second);
//
// It stays valid until its key is erased. count is the number of keys; only the map writes it. find
// and erase take anything that order<K> compares: a map of xstring can be searched with a view.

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

    // Returns false, and keeps the stored value, if the key exists.
    bool insert(const K& key, const V& value) {
        const auto at = this->search(key);
        if (at.found) return false;
        add(at, key, value);
        return true;
    }

    // The value of the key, default-constructed if the key is new.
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

    // Returns the successor. Erasing the end does nothing and returns the end.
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
