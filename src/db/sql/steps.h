// What follows a select, read once and from left to right: "order by a asc", "inner on b > 5",
// "join (...)", "first 10". Each step changes the result set in place.
//
// Where it saves work they run twice: needed_rows.h tries them before whole rows are read.

#pragma once

#include <list>
#include <memory>

#include "db/dataset.h"
#include "db/disk/db.h"
#include "db/sql/join_partners.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

struct step {
    static constexpr u64 everything = ~u64{0};

    disk::db& database;
    const row_scope* outer;
    const node& part;  // r_order, r_line_inner_expr, r_group ..., r_expand_h, r_into_expr, r_export
    // Of the rows that it leaves, those behind it need the first so many, or the last.
    disk::portion wanted = {};

    // What stays from one run to the next: what a join has read; whether it was told why a nested
    // select fails, which is the same for all rows.
    std::unique_ptr<join_partners> partners = nullptr;
    bool has_told = false;

    // Everything but r_into_expr and r_export. Of the rows that it leaves, those that aren't needed
    // may be missing. False: the statement is refused.
    bool run(disk::dataset& set, disk::portion needed);
};

// Those of a select, or of a select_one within another. Of "project a first 10" the range comes
// first.
using step_list = std::list<step>;
step_list steps_of(disk::db& database, const node& select, const row_scope* outer);

// The rows in front of it that a step needs: the first k for "first k", "nth k" and "range i k",
// the last k for "last k".
disk::portion needed_by(const node& part);

}  // namespace vor::db::sql
