// The rows that a where clause finds.

#pragma once

#include "db/sql/race.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct row_scope;

// The first rows in an order: "order by a, b desc first 10" is {10, "a", true, 2}.
struct top_n {
    u64 count = condition::everything;
    xstring by = {};          // the order's first key; none: the rows as they are found
    bool descending = false;  // without a key: the last ones
    u64 keys = 0;             // of the order and of those before it
};

// The ids of the rows that fulfil the where clause; of all rows without one. candidates: no others
// are needed, though they may be among those found: it is a hint, no condition. top: no more rows
// are needed, so those behind them may be missing. got_all tells whether none is.
bool select_where(disk::db& database, const tab& table, const node& where, id_list& out,
                  const row_scope* outer, all_of* candidates = nullptr, const top_n& top = {},
                  bool* got_all = nullptr);
// What a where clause asks for, before it is certain that it matters: nothing is said, and no
// select runs. Null when one would have to, or something is wrong.
std::unique_ptr<all_of> read_ahead(disk::db& database, const tab& table, const node& where_cond);

}  // namespace vor::db::sql
