// The record of one tree node, as it lies in a .dt file (row trees) or an .ix file (index trees).
// Packed, little-endian; W is the size of the entry {u64 row id; value}, padded to 8 bytes:
//
//                     row tree   index tree
//   i64 parent            0          0       node positions; no_node when there is none
//   i64 left              8          8
//   i64 right            16         16
//   u64 subtree_size     24          -       nodes in this subtree, this one included
//   entry                32         24       row id, then the value; padding is written as zeros
//   i8  balance        32+W       24+W       height of the left side minus height of the right side
//
// A node position is the byte offset of its record after the file's 8-byte root word. A freed node
// of a row tree has the row id 0.

#pragma once

#include <cstring>
#include <type_traits>

#include "adt/types.h"
#include "disk_adt/record_field.h"

namespace vor::disk_adt {

constexpr i64 no_node = -1;

// Where the links and the size lie in every record.
constexpr u64 parent_at = 0;
constexpr u64 left_at = 8;
constexpr u64 right_at = 16;
constexpr u64 subtree_size_at = 24;

// #pragma pack, because the packed attribute is ignored for entries with default member values.
#pragma pack(push, 1)

template <class E>
struct fv_wts {  // with the subtree size
    u64 subtree_size = 1;
    E entry;
    i8 balance = 0;
};

template <class E>
struct fv_wos {  // without it
    E entry;
    i8 balance = 0;
};

template <class payload>
struct store_v {
    i64 parent = no_node;
    i64 left = no_node;
    i64 right = no_node;
    payload v;
};

#pragma pack(pop)

// The record as numbers, for code that serves every value type.
struct node_layout {
    u32 entry_size;
    bool sized;                                 // row tree: the record has a subtree size
    u32 value_size = entry_size - sizeof(u64);  // without padding

    constexpr u32 entry_at() const { return sized ? 32 : 24; }
    constexpr u32 balance_at() const { return entry_at() + entry_size; }
    constexpr u32 rec_len() const { return balance_at() + 1; }
};

// The widest record: 255 characters with a subtree size.
constexpr u32 longest_node = 297;

template <class E>
constexpr node_layout layout_of(bool sized) {
    static_assert(sizeof(store_v<fv_wts<E>>) == node_layout{sizeof(E), true}.rec_len());
    static_assert(sizeof(store_v<fv_wos<E>>) == node_layout{sizeof(E), false}.rec_len());
    static_assert(node_layout{sizeof(E), true}.rec_len() <= longest_node);
    return {sizeof(E), sized, sizeof(E::value)};
}

// Copies an entry {row_id, value} to or from its place in a record. The padding becomes zeros, so
// equal contents give equal files.
template <class E>
void put_entry(void* at, const E& entry) {
    constexpr u64 value_at = sizeof entry.row_id;
    constexpr u64 used = value_at + sizeof entry.value;
    std::memcpy(at, &entry.row_id, sizeof entry.row_id);
    std::memcpy(static_cast<char*>(at) + value_at, &entry.value, sizeof entry.value);
    std::memset(static_cast<char*>(at) + used, 0, sizeof(E) - used);
}

template <class E>
void get_entry(const void* at, E& entry) {
    std::memcpy(&entry.row_id, at, sizeof entry.row_id);
    std::memcpy(&entry.value, static_cast<const char*>(at) + sizeof entry.row_id,
                sizeof entry.value);
}

// An entry in place, for comparisons. Texts, dates and times are not even copied.
template <class T>
struct stored_entry {
    explicit stored_entry(const void* at) : row_id(get_field<u64>(at, 0)), value(value_at(at)) {}

    using held = std::conditional_t<alignof(T) == 1, const T&, T>;
    const u64 row_id;
    const held value;

private:
    static held value_at(const void* entry) {
        const char* at = static_cast<const char*>(entry) + sizeof row_id;
        if constexpr (alignof(T) == 1) {
            return *reinterpret_cast<const T*>(at);
        } else {
            return get_field<T>(at, 0);
        }
    }
};

}  // namespace vor::disk_adt
