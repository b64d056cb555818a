// The rows that a where clause finds.

#pragma once

#include "db/sql/race.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct row_scope;

// The first rows in an order: "order by a, b desc first 10" is {10, "a", true, 2}.
struct top_n {
    u64 count = condition::everything;
    xstring by = {};          // the order's first key; empty: rows in the order they are found
    bool descending = false;  // without a key: the last rows
    u64 keys = 0;             // the number of keys, with those of earlier orders
};

// Finds the ids of the rows that fulfil the where clause, or of all rows without one. candidates: a
// hint that no other rows are needed, though others may be found. top: no more rows are needed, so
// those after them may be missing. got_all: set to whether none is missing.
bool select_where(disk::db& database, const tab& table, const node& where, id_list& out,
                  const row_scope* outer, all_of* candidates = nullptr, const top_n& top = {},
                  bool* got_all = nullptr);
// Reads a where clause before it is certain that it matters: prints nothing and runs no select.
// Null when a select would have to run, or something is wrong.
std::unique_ptr<all_of> read_ahead(disk::db& database, const tab& table, const node& where_cond);

}  // namespace vor::db::sql
