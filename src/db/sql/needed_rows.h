// Which rows of its table a select reads.
//
//   select * from o join (select * from u on cust == uid) inner on city == "x"
//       order by id desc first 10
//
// Filters and joins look at each row alone and keep the remaining ones in order, so the order by
// might as well come first. Then it is enough to try the first rows in that order (trial.h), and
// more of them until ten remain. Afterwards the select reads these rows whole, and all its steps
// run on them. Without filters and joins, nothing is tried: the where finds the first ten, and
// perhaps others (order_walk.h). A "last 10" needs the first ten of the opposite order or, without
// one, tries the last rows first.
//
// All rows are tried when a later one could be refused (sure_expr.h), which would go unnoticed.
// Without a "first 10", only a filter right after the select is tried: it usually drops many rows.
//
// Either way the where looks only for rows that the steps can keep: the candidates (narrowing.h).

#pragma once

#include "db/sql/condition.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

// Finds these rows, in the order of the where, and removes the steps that this completes. found: as
// in eval_select.
bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, const id_list* found, id_list& out);

// Whether the steps after the first one keep so few rows of a whole table that reading them is
// faster than counting by an index (step::run_by_index).
bool leave_few(const step_list& steps, const tab& table, const node& exprs);

}  // namespace vor::db::sql
