// Doubly linked lists: list_v0, and list_v1, which also counts its nodes. Traverse them from head
// through next. Links are public: keep both directions consistent.

#pragma once

#include <type_traits>

#include "adt/types.h"

namespace vor::adt {

struct no_count {};
struct with_count {
    u64 count = 0;
};

template <class T, bool counted>
class list : public std::conditional_t<counted, with_count, no_count> {
public:
    using value_type = T;

    struct node {
        T value;
        node* prev = nullptr;
        node* next = nullptr;
    };

    node* head = nullptr;
    node* tail = nullptr;

    constexpr list() = default;
    list(const list&) = delete;
    list& operator=(const list&) = delete;
    ~list() { clear(); }

    void push_back(const T& v) { insert_before(nullptr, v); }
    void push_front(const T& v) { insert_before(head, v); }

    // A null next appends. The element is constructed from parts.
    template <class... Parts>
    void insert_before(node* next, const Parts&... parts) {
        node* const prev = next ? next->prev : tail;
        node* const made = new node{T(parts...), prev, next};
        (prev ? prev->next : head) = made;
        (next ? next->prev : tail) = made;
        add_to_count(1);
    }

    // The list must not be empty.
    void pop_front() {
        node* const gone = head;
        head = gone->next;
        (head ? head->prev : tail) = nullptr;
        delete gone;
        add_to_count(-1);
    }

    void clear() {
        while (head) pop_front();
    }

private:
    void add_to_count(int n) {
        if constexpr (counted) this->count += static_cast<u64>(n);
    }
};

template <class T>
using list_v0 = list<T, false>;
template <class T>
using list_v1 = list<T, true>;

}  // namespace vor::adt
