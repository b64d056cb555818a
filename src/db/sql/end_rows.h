// Totals and groups that need only the rows at an end of an order. The search starts at that end
// (order_walk.h).
//
//   select max(a), min(b) from t where c > 5                       the last by a, the first by b
//   select a, b from t group sum(b) by a order by a desc first 7   those of the last 7 values

#pragma once

#include "db/sql/steps.h"
#include "db/sql/where.h"

namespace vor::db::sql {

class end_rows {
public:
    end_rows(disk::db& database, const tab& table, const node& select_one)
        : database(database),
          table(table),
          exprs(*child(select_one, r_exprs)),
          where(*child(select_one, r_where)) {}

    // Finds them, and perhaps others. False when the select and its first steps aren't of this
    // kind, when reading all rows is faster or, after a message, when the where is refused.
    bool find(const step_list& steps, id_list& out);

private:
    bool add_extremes(const node& part);
    bool add_groups(const step_list& steps);
    bool find_extremes(id_list& out) const;
    bool find_groups(id_list& out) const;

    disk::db& database;
    const tab& table;
    const node& exprs;
    const node& where;
    adt::vector<top_n> orders;  // one for each max and min, or that of the groups
    u64 groups = 0;             // how many are wanted; 0: it is about max and min
};

}  // namespace vor::db::sql
