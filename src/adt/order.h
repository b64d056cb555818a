// The one order of every key: in-memory trees, persistent trees, sorts, merges and index searches
// all use order<E>::cmp, so what one of them stores another one finds.
//
// cmp(a, b) is negative when a comes first, 0 when the keys are equal, positive when b comes first.
// It is a total order: for float and double, NaN comes after every number and equals itself. Types
// of higher layers define their specialisation next to the type.

#pragma once

#include <concepts>
#include <functional>
#include <type_traits>

#include "adt/compare.h"
#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::adt {

template <class E>
struct order;

template <class E>
requires std::integral<E> || std::is_enum_v<E>
struct order<E> {
    static i64 cmp(const E& a, const E& b) { return (a > b) - (a < b); }
};

template <std::floating_point E>
struct order<E> {
    static i64 cmp(const E& a, const E& b) {
        if (a < b) return -1;
        if (a > b) return 1;
        return (a != a) - (b != b);
    }
};

// By address.
template <class T>
struct order<T*> {
    static i64 cmp(T* a, T* b) { return std::greater<T*>()(a, b) - std::less<T*>()(a, b); }
};

template <>
struct order<string::xstring_view> {
    static i64 cmp(const string::xstring_view& a, const string::xstring_view& b) {
        return algorithm::str::compare(a, b);
    }
};

// Takes views, so a tree of strings is searched without making a string.
template <>
struct order<string::xstring> : order<string::xstring_view> {};

// Whether a comes before b.
template <class E>
bool key_less(const E& a, const E& b) {
    return order<E>::cmp(a, b) < 0;
}

}  // namespace vor::adt
