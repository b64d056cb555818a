// set: distinct elements in the order of order<T>. Walk it like a map (map.h): it->value.

#pragma once

#include "adt/avl.h"

namespace vor::adt {

template <class T>
class set : public tree::bst::avl_t<T, false> {
    using tree = tree::bst::avl_t<T, false>;

public:
    using iterator = typename tree::ptr;

    // True when it is new.
    bool insert(const T& element) {
        const bool added = tree::insert(element);
        this->count += added;
        return added;
    }

    // True when it was there.
    template <class Key>
    bool erase(const Key& key) {
        const bool erased = tree::erase(key);
        this->count -= erased;
        return erased;
    }

    void clear() {
        tree::clear();
        this->count = 0;
    }
};

}  // namespace vor::adt
