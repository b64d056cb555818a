// vector: the system's growable array. It differs from std::vector in four ways:
//
// - Every slot of the block holds a live element, even beyond size. Lowering size (by resize or
//   directly) destroys nothing, and raising it again within the capacity brings the old elements
//   back: resize(n) on a used vector gives leftovers, not fresh elements.
// - It grows to the requested size times B / A, whatever the old capacity: appending one by one
//   gives the capacities 2, 6, 14, 30.
// - resize(n, v) writes v from the old size up to the capacity.
// - The v of resize(n, v) must not be an element of the same vector.
//
// Fields are public and no index is checked.

#pragma once

#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "adt/fair_part.h"
#include "adt/types.h"

namespace vor::adt {

template <class T, u32 A = 1, u32 B = 2>
class vector {
public:
    using value_type = T;

    T* data = nullptr;
    u64 size = 0;
    u64 capacity = 0;

    constexpr vector() = default;
    vector(const vector& other) { *this = other; }
    vector(vector&& other) noexcept
        : data(std::exchange(other.data, nullptr)),
          size(std::exchange(other.size, 0)),
          capacity(std::exchange(other.capacity, 0)) {}
    ~vector() { release(data, capacity); }

    // Unless the block grows, slots beyond the new size keep their elements.
    vector& operator=(const vector& other) {
        if (this == &other) return *this;
        if (other.size > capacity) {
            vector bigger;
            bigger.replace_block(grown(other.size), other.data, other.size);
            swap(bigger);
        } else {
            for (u64 i = 0; i < other.size; ++i) data[i] = other.data[i];
        }
        size = other.size;
        return *this;
    }
    vector& operator=(vector&& other) noexcept {
        swap(other);
        return *this;
    }
    void swap(vector& other) noexcept {
        std::swap(data, other.data);
        std::swap(size, other.size);
        std::swap(capacity, other.capacity);
    }

    void resize(u64 n) {
        if (n > capacity) grow(grown(n));
        size = n;
    }

    void resize(u64 n, const T& v) {
        const u64 from = size;
        resize(n);
        for (u64 i = from; i < capacity; ++i) data[i] = v;
    }

    // Grows the capacity to exactly n, for vectors that are filled once. size stays.
    void reserve_exact(u64 n) {
        if (n > capacity) grow(n);
    }

    // The same, but if the block grows, every slot beyond size is uninitialised: write it before
    // reading it. Clearing a large block takes as long as filling it.
    void reserve_raw(u64 n) {
        static_assert(plain);
        if (n <= capacity) return;
        T* const block = allocate(n, false);
        if (size) std::memcpy(static_cast<void*>(block), data, size * sizeof(T));
        release(std::exchange(data, block), std::exchange(capacity, n));
    }

    void push_back(const T& x) {
        if (size == capacity) return push_back(T(x));  // x may lie in the block to be freed
        data[size++] = x;
    }
    void push_back(T&& x) {
        resize(size + 1);
        data[size - 1] = std::move(x);
    }

    T& operator[](u64 i) { return data[i]; }
    const T& operator[](u64 i) const { return data[i]; }
    T* begin() { return data; }
    T* end() { return data + size; }
    const T* begin() const { return data; }
    const T* end() const { return data + size; }

private:
    // Fresh slots of such a type are all zero, and copying them is copying bytes. Their blocks come
    // zeroed from the system, so spare capacity costs no memory until it is used.
    static constexpr bool plain = std::is_trivially_copyable_v<T> &&
                                  std::is_trivially_default_constructible_v<T> &&
                                  alignof(T) <= alignof(std::max_align_t);

    // Saturates on overflow, and allocate refuses that.
    static u64 grown(u64 n) {
        u64 c;
        return __builtin_mul_overflow(n, u64{B}, &c) ? ~u64{0} : c / A;
    }

    static T* allocate(u64 n, bool cleared = true) {
        if (n > static_cast<u64>(PTRDIFF_MAX) / sizeof(T)) throw std::bad_array_new_length();
        fair_part::take(n * sizeof(T));
        if constexpr (!plain) return std::allocator<T>().allocate(n);
        void* const block = cleared ? std::calloc(n, sizeof(T)) : std::malloc(n * sizeof(T));
        if (!block) throw std::bad_alloc();
        return static_cast<T*>(block);
    }

    static void deallocate(T* block, u64 n) {
        fair_part::give(n * sizeof(T));
        if constexpr (plain) {
            std::free(block);
        } else {
            std::allocator<T>().deallocate(block, n);
        }
    }

    static void release(T* block, u64 n) {
        if (!block) return;
        std::destroy_n(block, n);
        deallocate(block, n);
    }

    // Moves every slot, leftovers included, or copies it if moving might throw.
    void grow(u64 n) {
        using slots = std::conditional_t<std::is_nothrow_move_constructible_v<T> ||
                                             !std::is_copy_constructible_v<T>,
                                         std::move_iterator<T*>, const T*>;
        replace_block(n, slots(data), capacity);
    }

    // Replaces the block by one of n slots: the first count are constructed from those at `from`,
    // the others are fresh. If copying throws, the vector is as it was.
    template <class It>
    void replace_block(u64 n, It from, u64 count) {
        T* const block = allocate(n);
        u64 made = 0;
        try {
            std::uninitialized_copy_n(from, count, block);
            made = count;
            if constexpr (!plain) std::uninitialized_value_construct_n(block + count, n - count);
        } catch (...) {
            std::destroy_n(block, made);
            deallocate(block, n);
            throw;
        }
        release(std::exchange(data, block), std::exchange(capacity, n));
    }
};

}  // namespace vor::adt
