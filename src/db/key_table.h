// A hash table that finds the first row with given values.
//
// Values are equal as in order<val>: numbers across types, NULL to NULL, NaN to NaN.

#pragma once

#include "adt/vector.h"
#include "db/val.h"

namespace vor::db::disk {

class key_table {
public:
    static constexpr u64 none = ~u64{0};

    // A key is width values, side by side. They must stay in place as long as this lives.
    explicit key_table(u64 width);

    // The row that was added with these values, or none.
    u64 find(const val* key) const {
        const u64 at = place_of(key, hash_of(key));
        return hashes[at] ? slots[at].row : none;
    }

    // Like find, but adds the row when there is none.
    u64 find_or_add(const val* key, u64 row);

private:
    struct slot {
        const val* key;
        u64 row;
    };

    u32 hash_of(const val* key) const;
    u64 place_of(const val* key, u32 hash) const;
    void make_room(u64 size);  // all slots are free
    void grow();

    const u64 width;
    u64 used = 0;
    // A power of two in number, at least half of them free, with hash 0. Most searches read only
    // the hashes, which lie close together.
    adt::vector<slot> slots;
    adt::vector<u32> hashes;
};

}  // namespace vor::db::disk
