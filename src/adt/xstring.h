// xstring, the system's owning string, and xstring_view, a view of bytes owned elsewhere.
//
// Both store their length, so they can contain any byte, 0 included. An xstring with a buffer keeps
// a NUL after its content for C functions; a new one has no buffer and its data is null. Fields are
// public: read data and length directly. Only algorithm::str::compare orders texts.

#pragma once

#include <cstring>
#include <utility>

#include "adt/types.h"

namespace vor::adt::string {

struct xstring;

struct xstring_view {
    static constexpr u64 npos = ~u64{0};

    const char* data = nullptr;
    u64 length = 0;

    constexpr xstring_view() = default;
    constexpr xstring_view(const char* s, u64 n) : data(s), length(n) {}
    constexpr xstring_view(const char* s) : data(s), length(s ? __builtin_strlen(s) : 0) {}
    constexpr xstring_view(const xstring& s);

    // Integer at the start of a text, after white space. Base 0 detects the base from the prefix
    // (0x, 0b, 0). Overflow wraps silently; a text without digits is 0. idx receives the index of
    // the first unused byte.
    static i64 stol(const xstring_view& v, u64* idx, i32 base);
    static u64 stoul(const xstring_view& v, u64* idx, i32 base);
};

struct xstring {
    static constexpr u64 npos = ~u64{0};
    static constexpr char hex_t[16] = {'0', '1', '2', '3', '4', '5', '6', '7',
                                       '8', '9', 'a', 'b', 'c', 'd', 'e', 'f'};
    static constexpr char uhex_t[16] = {'0', '1', '2', '3', '4', '5', '6', '7',
                                        '8', '9', 'A', 'B', 'C', 'D', 'E', 'F'};

    char* data = nullptr;
    u64 length = 0;
    u64 capacity = 0;  // bytes in the buffer, NUL included

    constexpr xstring() = default;
    xstring(u64 n, const char& c) { resize(n, c); }
    xstring(const char* s) { assign(s); }
    xstring(const char* s, u64 n) { assign(s, n); }
    explicit xstring(const xstring_view& s) { assign(s); }
    xstring(const xstring& s) { assign(s); }
    xstring(xstring&& s) noexcept
        : data(std::exchange(s.data, nullptr)),
          length(std::exchange(s.length, 0)),
          capacity(std::exchange(s.capacity, 0)) {}
    ~xstring() { delete[] data; }

    xstring& operator=(const xstring& s) {
        assign(s);
        return *this;
    }
    xstring& operator=(xstring&& s) noexcept {
        swap(s);
        return *this;
    }
    void swap(xstring& s) noexcept {
        std::swap(data, s.data);
        std::swap(length, s.length);
        std::swap(capacity, s.capacity);
    }

    // The source may be a part of this string. A null pointer changes nothing.
    void assign(const char* s);
    void assign(const char* s, u64 n);
    void assign(const xstring_view& s);
    void assign(const xstring& s) { assign(xstring_view(s)); }
    // s[pos .. pos + n), cut at the end of s; pos must not exceed the length of s.
    void assign(const xstring& s, u64 pos, u64 n);

    // The source may be a part of this string.
    xstring& append(const xstring_view& s);
    xstring& append(const char* s, u64 n) { return append(xstring_view(s, n)); }

    // New bytes are c. Shrinking keeps the capacity.
    void resize(u64 n, char c = 0);

    // Replaces every occurrence of from, left to right without overlaps. False if there is none.
    bool replace(const xstring& from, const xstring& to);

    // Decimal text; 8-bit types are numbers, not characters. Doubles as by printf's "%f".
    static xstring to_string(signed char v) { return to_string(long{v}); }
    static xstring to_string(unsigned char v) { return to_string(long{v}); }
    static xstring to_string(short v) { return to_string(long{v}); }
    static xstring to_string(unsigned short v) { return to_string(long{v}); }
    static xstring to_string(int v) { return to_string(long{v}); }
    static xstring to_string(unsigned int v) { return to_string(long{v}); }
    static xstring to_string(long v);
    static xstring to_string(unsigned long v);
    static xstring to_string(double v);

    // Like -0x1a. even pads an odd number of digits with a leading 0.
    static xstring to_string_hex(i64 v, bool even = false, bool upper = false, bool prefix = false);
};

constexpr xstring_view::xstring_view(const xstring& s) : data(s.data), length(s.length) {}

inline bool operator==(const xstring_view& a, const xstring_view& b) {
    return a.length == b.length && (a.length == 0 || std::memcmp(a.data, b.data, a.length) == 0);
}

// Any two of xstring, xstring_view, const char* and char, at least one being of the first two.
xstring operator+(const xstring_view& a, const xstring_view& b);
inline xstring operator+(const char& a, const xstring_view& b) {
    return xstring_view(&a, 1) + b;
}
inline xstring operator+(const xstring_view& a, const char& b) {
    return a + xstring_view(&b, 1);
}

}  // namespace vor::adt::string
