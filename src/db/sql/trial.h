// Steps of a select that are tried on some of its rows before it reads whole ones: filters, joins
// and orders. They run as ever, but on the few columns that they name, and the orders behind the
// others (needed_rows.h says why they may).
//
// A project, rename or recompute isn't tried: steps behind it are, where their names mean the same
// in front of it.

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
          own(shown.names.size) {}

    // Takes the next step. False when it can't be tried, and then this is of no use any more.
    bool add(step& next);

    // Finds the rows that are wanted behind the last step, and perhaps some more: tries ever more
    // of them until enough pass. also: as in select_where.
    bool find(all_of* also, id_list& out);

    // Leaves those of them that are wanted, in their order. There must be no steps but orders.
    bool put_in_order(id_list& ids);

    // Of rows that were found leaves those that pass a filter, the only step, unless it is faster
    // to read all of them.
    bool keep_passing(id_list& ids);
    // Whether that can be: few rows are sooner read than tried.
    static bool can_pay(const id_list& ids);

private:
    // Steps that run on the columns that they name, of the rows that the stage before them leaves.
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
    bool add_unsure();
    void test_slow_early();

    bool has_order() const { return order.keys != 0; }
    u64 first_count() const;
    u64 next_count(const id_list& tried, u64 passed) const;
    first_wanted first_in_order(u64 count) const;
    bool find_first(u64 count, all_of* also, first_wanted& first, id_list& out) const;

    bool add_passing(const stages& all, const id_list& ids, u64& tried, disk::portion enough,
                     id_list& out);
    bool keep_wanted(id_list& ids);
    bool keep_first(id_list& ids);
    bool keep_found(id_list& ids);
    bool run(const stage& some, disk::portion needed, id_list& ids);
    bool run(const stage& some, disk::portion needed, const id_list& ids, adt::vector<u64>& places);

    disk::db& database;
    const tab& table;
    const node& exprs;
    const node& where;
    const row_scope* const outer;
    result_columns shown;                   // behind the last step that is tried
    const u64 own;                          // so many of these columns are the table's
    std::optional<result_columns> changed;  // the same behind a project, rename or recompute

    // Filters, joins, and slow filters behind a join. From the first join on they are one stage:
    // they may name its partners' columns.
    stages tests;
    // Slow filters: they end at the last row wanted, so where the rows must be put in order, or all
    // of them tested, that comes first.
    stage slow;
    stage orders;
    stage distinct;             // the last step, without any order
    disk::portion wanted;       // of the rows that the last step leaves
    first_wanted order = {};    // the last one
    partner_order by_partners;  // the same, where it begins with a column of partners
    bool may_fail = false;  // a later row may be refused: all are tried, or that would go unseen
    dataset rows;           // that the steps run on
};

}  // namespace vor::db::sql
