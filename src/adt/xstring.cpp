#include "adt/xstring.h"

#include <charconv>

#include "adt/find.h"

namespace vor::adt::string {

namespace {

// memmove, but null pointers are allowed for empty ranges.
void put(char* to, const char* from, u64 n) {
    if (n) std::memmove(to, from, n);
}

// Capacity of a new buffer for n bytes: no spare in the first one, twice the need after that.
u64 grown(const xstring& s, u64 n) {
    return s.capacity ? 2 * (n + 1) : n + 1;
}

// Gives s a new buffer and returns the old one, which may still hold the bytes to write.
char* exchange_buffer(xstring& s, char* data, u64 capacity) {
    s.capacity = capacity;
    return std::exchange(s.data, data);
}

bool is_space(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

// Value of a digit, or -1. 0 to 9 are accepted in every base, letters in every base above 10.
int digit(char c, i32 base) {
    if (c >= '0' && c <= '9') return c - '0';
    if (base <= 10) return -1;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return -1;
}

// Skips the prefix (0x or 0b) of the number at v[i], and detects the base if it is 0. Reads nothing
// past the view: a 0 at its end is a digit, not a prefix.
void skip_prefix(const xstring_view& v, u64& i, i32& base) {
    if (v.data[i] != '0' || i + 1 == v.length) {
        if (base == 0) base = 10;
        return;
    }
    const char mark = v.data[i + 1];
    const bool hex = mark == 'x' || mark == 'X', bin = mark == 'b' || mark == 'B';
    if (base == 0) base = hex ? 16 : bin ? 2 : 8;
    if ((base == 16 && hex) || (base == 2 && bin)) i += 2;
}

// The number at v[i], the position after white space and sign.
u64 parse_digits(const xstring_view& v, u64 i, u64* idx, i32 base) {
    if (i == v.length) return 0;
    skip_prefix(v, i, base);
    u64 value = 0;
    for (; i < v.length; ++i) {
        const int d = digit(v.data[i], base);
        if (d < 0) {
            if (idx) *idx = i;
            break;
        }
        value = value * static_cast<u64>(base) + static_cast<u64>(d);
    }
    return value;
}

u64 skip_space(const xstring_view& v) {
    u64 i = 0;
    while (i < v.length && is_space(v.data[i])) ++i;
    return i;
}

}  // namespace

i64 xstring_view::stol(const xstring_view& v, u64* idx, i32 base) {
    if (idx) *idx = v.length;
    u64 i = skip_space(v);
    const bool minus = i < v.length && v.data[i] == '-';
    if (minus || (i < v.length && v.data[i] == '+')) ++i;
    const u64 value = parse_digits(v, i, idx, base);
    return static_cast<i64>(minus ? 0 - value : value);
}

u64 xstring_view::stoul(const xstring_view& v, u64* idx, i32 base) {
    if (idx) *idx = v.length;
    u64 i = skip_space(v);
    if (i < v.length && v.data[i] == '+') ++i;
    return parse_digits(v, i, idx, base);
}

void xstring::assign(const char* s) {
    if (s) assign(xstring_view(s));
}

void xstring::assign(const char* s, u64 n) {
    if (s) assign(xstring_view(s, n));
}

void xstring::assign(const xstring_view& s) {
    const u64 n = s.length;
    char* old = nullptr;
    if (capacity <= n) {
        const u64 c = grown(*this, n);
        old = exchange_buffer(*this, new char[c], c);
    }
    put(data, s.data, n);
    data[n] = 0;
    length = n;
    delete[] old;
}

void xstring::assign(const xstring& s, u64 pos, u64 n) {
    const u64 rest = s.length - pos;
    assign(xstring_view(s.data + pos, n < rest ? n : rest));
}

xstring& xstring::append(const xstring_view& s) {
    const u64 n = length + s.length;
    const u64 added = s.length;
    char* old = nullptr;
    if (capacity <= n) {
        const u64 c = grown(*this, n);
        old = exchange_buffer(*this, new char[c], c);
        put(data, old, length);
    }
    put(data + length, s.data, added);
    data[n] = 0;
    length = n;
    delete[] old;
    return *this;
}

void xstring::resize(u64 n, char c) {
    if (capacity <= n) {
        const u64 room = grown(*this, n);
        char* old = exchange_buffer(*this, new char[room], room);
        put(data, old, length);
        delete[] old;
    }
    if (n > length) std::memset(data + length, c, n - length);
    data[n] = 0;
    length = n;
}

bool xstring::replace(const xstring& from, const xstring& to) {
    const i64 end = static_cast<i64>(length) - 1;
    const auto next = [&](i64 at) {
        return algorithm::first(data, at, end, from.data, from.length);
    };
    const i64 step = static_cast<i64>(from.length);

    u64 found = 0;
    for (i64 at = next(0); at >= 0; at = next(at + step)) ++found;
    if (found == 0) return false;

    const u64 n = length - found * from.length + found * to.length;
    char* const made = new char[n + 1];
    char* out = made;
    i64 done = 0;
    for (i64 at = next(0); at >= 0; at = next(done)) {
        put(out, data + done, static_cast<u64>(at - done));
        out += at - done;
        put(out, to.data, to.length);
        out += to.length;
        done = at + step;
    }
    put(out, data + done, length - static_cast<u64>(done));
    made[n] = 0;
    delete[] exchange_buffer(*this, made, n + 1);
    length = n;
    return true;
}

xstring xstring::to_string(long v) {
    char text[24];
    return {text, static_cast<u64>(std::to_chars(text, text + sizeof text, v).ptr - text)};
}

xstring xstring::to_string(unsigned long v) {
    char text[24];
    return {text, static_cast<u64>(std::to_chars(text, text + sizeof text, v).ptr - text)};
}

xstring xstring::to_string(double v) {
    char text[320];  // the longest, -1.8e308, takes 317
    const auto end = std::to_chars(text, text + sizeof text, v, std::chars_format::fixed, 6).ptr;
    return {text, static_cast<u64>(end - text)};
}

xstring xstring::to_string_hex(i64 v, bool even, bool upper, bool prefix) {
    char text[24];
    char* at = text + sizeof text;
    const char* const digits = upper ? uhex_t : hex_t;
    u64 rest = v < 0 ? 0 - static_cast<u64>(v) : static_cast<u64>(v);
    do {
        *--at = digits[rest % 16];
        rest /= 16;
    } while (rest);
    if (even && (text + sizeof text - at) % 2) *--at = '0';
    if (prefix) {
        *--at = upper ? 'X' : 'x';
        *--at = '0';
    }
    if (v < 0) *--at = '-';
    return {at, static_cast<u64>(text + sizeof text - at)};
}

xstring operator+(const xstring_view& a, const xstring_view& b) {
    xstring sum;
    sum.capacity = a.length + b.length + 1;
    sum.data = new char[sum.capacity];
    sum.length = sum.capacity - 1;
    put(sum.data, a.data, a.length);
    put(sum.data + a.length, b.data, b.length);
    sum.data[sum.length] = 0;
    return sum;
}

}  // namespace vor::adt::string
