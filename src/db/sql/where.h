// The rows that a where clause finds.

#pragma once

#include "db/sql/race.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct row_scope;

// Of the rows that a condition finds, only the first ones in an order are wanted.
struct first_wanted {
    u64 count;
    xstring by = {};          // a column whose values they are ordered by; none: as they are found
    bool descending = false;  // the last ones
    u64 keys = 0;             // of that order and all before it
    bool got_all = true;      // the answer: no row is missing
};

// The ids of the rows that fulfil a condition; of all rows without one. With first, those may be
// missing that come behind so many in its order, from some place on. also: rows that don't fulfil
// it aren't needed.
bool select_where(disk::db& database, const tab& table, const node& where, id_list& out,
                  const row_scope* outer, first_wanted* first = nullptr, all_of* also = nullptr);
// What a where clause asks for, before it is certain that it matters: nothing is said, and no
// select runs. Null when one would have to, or something is wrong.
std::unique_ptr<all_of> read_ahead(disk::db& database, const tab& table, const node& where_cond);

}  // namespace vor::db::sql
