// Finds, for each row of one set, the first row of another that has the same key.
//
// NULL has no partner. Texts compared with dates or times are converted to them.

#pragma once

#include "db/dataset.h"
#include "db/key_table.h"

namespace vor::db::disk {

// The keys of a set, converted for partners of another kind.
struct join_keys {
    join_keys(const dataset& set, u64 column, val_info partners);

    adt::vector<const val*> cells;
    dataset::col read;  // converted keys, if dataset::col::is_read_as
    bool readable = true;
};

class partner_search {
public:
    // For keys of this kind. The set must not change as long as this lives.
    partner_search(const dataset& set, u64 column, val_info kind);
    const val_info kind;

    // The index of the partner for each row of the other set, or npos. False when a text can't be
    // converted.
    bool find(const dataset& other, u64 column, adt::vector<u64>& out) const;

private:
    const val_info own;  // kind of the set's column
    const join_keys keys;
    key_table places;
};

}  // namespace vor::db::disk
