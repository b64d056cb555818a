// Finds rows of one set for those of another: the first one that has the same key.
//
// NULL has no partner. Texts that stand beside dates or times are read as such.

#pragma once

#include "db/dataset.h"
#include "db/key_table.h"

namespace vor::db::disk {

// The keys of a set, as those of another kind see them.
struct join_keys {
    join_keys(const dataset& set, u64 column, val_info partners);

    adt::vector<const val*> cells;
    dataset::col read;  // where dataset::col::is_read_as
    bool readable = true;
};

class partner_search {
public:
    // For keys of one kind. The set stays as it is as long as this lives.
    partner_search(const dataset& set, u64 column, val_info kind);
    const val_info kind;

    // The partner's place for each row of the other set; npos without one. False when a text can't
    // be read.
    bool find(const dataset& other, u64 column, adt::vector<u64>& out) const;

private:
    const val_info own;  // kind of the set's column
    const join_keys keys;
    key_table places;
};

}  // namespace vor::db::disk
