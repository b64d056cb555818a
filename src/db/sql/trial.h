// Tries the steps of a select on some rows and few columns before reading whole rows:
//
//   select * from o join (select * from u on cust == uid) inner on city == "x"
//       order by id desc first 10
//
//   1. The where finds the 16 rows with the greatest id: the order is applied first (needed_rows.h
//      says why that works).
//   2. The join and the filter run on them. Of o, only the column cust is read. Say 3 rows pass.
//   3. Then ten may need 130 rows: the same with these, then with more and more until ten pass.
//
// A project, rename or recompute isn't tried. Steps after it are, if the names they use mean the
// same before it.

#pragma once

#include <optional>

#include "db/sql/partner_order.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"
#include "db/sql/where.h"

namespace vor::db::sql {

class trial {
public:
    // columns: what the select shows of the table.
    trial(disk::db& database, const tab& table, const node& select_one, const row_scope* outer,
          const result_columns& columns)
        : database(database),
          table(table),
          exprs(*child(select_one, r_exprs)),
          where(*child(select_one, r_where)),
          outer(outer),
          shown(columns),
          own_columns(shown.names.size) {}

    // Adds the next step. False when it can't be tried; the trial is then unusable.
    bool add(step& next);

    // Finds the rows wanted after the last step, and possibly more. candidates: as in select_where.
    bool find(all_of* candidates, id_list& out);

    // Reduces the rows from find() to those wanted, in order. All steps must be orders.
    bool put_in_order(id_list& ids);

    // Used without find(), with a filter as the only step: keeps the rows that pass it, or all rows
    // when reading them is faster.
    bool keep_passing(id_list& ids);
    // Whether that can pay off: a few rows are faster to read than to try.
    static bool can_pay(const id_list& ids);

private:
    // Steps that run together, on the columns that they name.
    struct stage {
        adt::vector<step*> steps;
        adt::vector<u64> columns;
    };
    using stages = adt::vector<stage>;

    void add(step& next, stage& to);
    void add_test(step& next);
    bool add_filter(step& filter);
    bool add_join(step& join);
    bool add_order(step& order);
    bool add_distinct(step& distinct);
    bool try_all_rows();
    void test_slow_early();

    bool has_order() const { return order.keys != 0; }
    u64 first_count() const;
    bool begins_with_top(u64 count, const id_list& ids) const;
    u64 next_count(const id_list& tried, u64 passed) const;
    top_n top_in_order(u64 count) const;
    bool find_rows(u64 count, all_of* candidates, id_list& out, bool& got_all) const;

    bool add_passing(const stages& all, const id_list& ids, u64& tried, disk::portion enough,
                     id_list& out);
    bool keep_wanted(id_list& ids);
    bool keep_top(id_list& ids);
    bool keep_passing_slow(id_list& ids);
    bool run(const stage& some, disk::portion needed, id_list& ids);
    bool run(const stage& some, disk::portion needed, const id_list& ids, adt::vector<u64>& places);

    disk::db& database;
    const tab& table;
    const node& exprs;
    const node& where;
    const row_scope* const outer;
    result_columns shown;                   // after the last step tried
    const u64 own_columns;                  // how many of these, at the front, are the table's
    std::optional<result_columns> changed;  // the same after a project, rename or recompute

    // Filters and joins, in order. Each filter is a stage of its own, so that the next one reads
    // only the rows left. From the first join on all are one stage: they may use its partners'
    // columns.
    stages tests;
    // Filters that are slow for each row, like exists. They run last, after the orders, and stop at
    // the last row wanted.
    stage slow;
    stage orders;
    stage distinct;             // only as the last step, and without orders
    disk::portion wanted;       // of the rows that the last step leaves
    top_n order;                // the last one; its count isn't used
    partner_order by_partners;  // the same, when its first key is a column of partners
    bool may_fail = false;      // a later row may be refused: try all, or that would go unnoticed
    dataset rows;               // the steps run on these
};

}  // namespace vor::db::sql
