#include "db/key_table.h"

#include <algorithm>
#include <bit>

#include "db/val_sort.h"

namespace vor::db::disk {

key_table::key_table(u64 width) : width(width) {
    make_room(256);
}

// Allocates exactly that many: spare slots count as used memory, too.
void key_table::make_room(u64 size) {
    slots.reserve_exact(size);
    hashes.reserve_exact(size);
    slots.size = hashes.size = size;
}

u64 key_table::find_or_add(const val* key, u64 row) {
    const u32 hash = hash_of(key);
    const u64 at = place_of(key, hash);
    if (hashes[at]) return slots[at].row;
    slots[at] = {key, row};
    hashes[at] = hash;
    if (++used * 2 > slots.size) grow();
    return none;
}

void key_table::grow() {
    adt::vector<slot> old;
    adt::vector<u32> old_hashes;
    old.swap(slots);
    old_hashes.swap(hashes);
    make_room(old.size * 4);
    for (u64 i = 0; i < old.size; ++i) {
        if (!old_hashes[i]) continue;
        const u64 at = place_of(old[i].key, old_hashes[i]);
        slots[at] = old[i];
        hashes[at] = old_hashes[i];
    }
}

namespace {

u64 mix(u64 hash, u64 more) {
    const auto product =
        static_cast<unsigned __int128>(std::rotl(hash, 25) ^ more) * 0x9E3779B97F4A7C15;
    return static_cast<u64>(product) ^ static_cast<u64>(product >> 64);
}

// The whole text: different ones often begin alike.
u64 mix(u64 hash, const xstring_view& text) {
    u64 word = 0;
    for (u64 at = 0; at < text.length; at += sizeof word) {
        word = 0;
        std::memcpy(&word, text.data + at, std::min(sizeof word, text.length - at));
        hash = mix(hash, word);
    }
    return mix(hash, text.length);
}

}  // namespace

u32 key_table::hash_of(const val* key) const {
    u64 hash = 0;
    for (u64 i = 0; i < width; ++i)
        hash =
            key[i].info().is_string() ? mix(hash, key[i].text()) : mix(hash, distinct_bits(key[i]));
    return static_cast<u32>(hash) | 1u << 31;  // never 0
}

// The slot with these values, or the free one where they belong.
u64 key_table::place_of(const val* key, u32 hash) const {
    const auto is_equal = [&](const val* other) {
        for (u64 i = 0; i < width; ++i)
            if (!key[i].is_same(other[i]) && adt::order<val>::cmp(key[i], other[i])) return false;
        return true;
    };
    u64 at = hash & (slots.size - 1);
    while (hashes[at] && (hashes[at] != hash || !is_equal(slots[at].key)))
        at = (at + 1) & (slots.size - 1);
    return at;
}

}  // namespace vor::db::disk
