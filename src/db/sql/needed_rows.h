// Which rows of its table a select reads.
//
//   select * from o join (select * from u on cust == uid) inner on city == "x"
//       order by id desc first 10
//
// Filters and joins look at each row alone and leave the others in their order, so the order might
// as well come first. Then it is enough to try the first rows in that order (trial.h), and ever
// more of them until ten are left. Afterwards the select reads whole rows of these, and all its
// steps run on them. A "last 10" needs the first ten of the opposite order or, without an order,
// tries the last rows first.
//
// All rows are tried when a later one could be refused (sure_expr.h), which would go unseen.
// Without a "first 10" only a filter right behind the select is tried: mostly it drops many rows.
//
// Either way the where looks only for rows that the steps can leave: the candidates (narrowing.h).

#pragma once

#include "db/sql/condition.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

// Finds them, in the order of the where. A step that has nothing left to do leaves the list. found:
// as in eval_select.
bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, const id_list* found, id_list& out);

// Whether the steps behind the first one leave so few rows of a whole table that these are sooner
// read than counted by an index (step::run_by_index).
bool leave_few(const step_list& steps, const tab& table, const node& exprs);

}  // namespace vor::db::sql
