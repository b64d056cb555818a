// Finds rows by their values: which row had the same ones first?
//
// Values are equal as order<val> has it: across number types, NULL and NaN to their like.

#pragma once

#include "adt/vector.h"
#include "db/val.h"

namespace vor::db::disk {

class key_table {
public:
    static constexpr u64 none = ~u64{0};

    // A key has so many values, side by side. They stay where they are as long as this lives.
    explicit key_table(u64 width);

    // The row that was added with these values; none when there is none.
    u64 find(const val* key) const {
        const u64 at = place_of(key, hash_of(key));
        return hashes[at] ? slots[at].row : none;
    }

    // The same, and adds the row when there is none.
    u64 find_or_add(const val* key, u64 row);

private:
    struct slot {
        const val* key;
        u64 row;
    };

    u32 hash_of(const val* key) const;
    u64 place_of(const val* key, u32 hash) const;
    void make_room(u64 size);  // empty
    void grow();

    const u64 width;
    u64 used = 0;
    // A power of two, at least half of them free: their hash is 0. Most searches look at the hashes
    // alone, which lie close together.
    adt::vector<slot> slots;
    adt::vector<u32> hashes;
};

}  // namespace vor::db::disk
