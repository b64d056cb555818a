// Steps of a select that are tried on some of its rows before it reads whole ones: filters, joins
// and orders. They run as ever, but on the few columns that they name, and the orders behind the
// others (needed_rows.h says why they may).

#pragma once

#include "db/sql/evaluators.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

class trial {
public:
    // columns: what these exprs show of the table.
    trial(disk::db& database, const tab& table, const node& exprs, const result_columns& columns)
        : database(database), table(table), exprs(exprs), shown(columns), own(shown.names.size) {}

    // Takes the next step. False when it can't be tried, and then this is of no use any more.
    bool add(step& next);

    bool has_tests() const { return tests.size || exists.steps.size; }
    bool has_order() const { return orders.steps.size != 0; }
    // Whether the first test names few of the columns that the select shows.
    bool is_narrow() const { return tests[0].columns.size * 2 <= own; }
    // Of the rows that the last step leaves these are wanted.
    disk::portion wanted() const { return last->wanted; }
    // A later row may be refused: all must be tried, or that would go unseen.
    bool must_try_all() const { return may_fail; }
    // The last order as a where clause can find its first rows. It can't when no column stands
    // there.
    first_wanted first_in_order(u64 count) const;

    // From now on an exists is a test like others: what it finds is put in order afterwards.
    void test_exists_early();

    // Adds the rows that pass the tests, from the first one on that wasn't tried yet, or from the
    // last one back. Ends when there are enough.
    bool add_passing(const id_list& ids, u64& tried, disk::portion enough, id_list& out);
    // Of rows that passed: leaves those wanted, and perhaps some more, where they stand.
    bool keep_wanted(id_list& ids);

private:
    // Steps that run on the columns that they name, of the rows that the stage before them leaves.
    struct stage {
        adt::vector<step*> steps;
        adt::vector<u64> columns;
    };
    using stages = adt::vector<stage>;

    void add(step& next, stage& to);
    void add_test(step& next);
    bool add_order(step& next);
    bool add_filter(const node& filter);
    bool add_join(const step& join);
    bool add_unsure();

    bool exists_comes_last() const { return exists.steps.size && (has_order() || may_fail); }
    bool pass(const stages& all, const id_list& ids, u64& tried, disk::portion enough,
              id_list& out);
    bool keep_first(id_list& ids);
    bool keep_found(id_list& ids);
    bool run(const stage& some, disk::portion needed, const id_list& ids, adt::vector<u64>& places);

    disk::db& database;
    const tab& table;
    const node& exprs;
    result_columns shown;  // behind the last step
    const u64 own;         // so many of these columns are the table's

    // Filters, joins, and any exists behind a join. From the first join on they are one stage: they
    // may name its partners' columns.
    stages tests;
    // It takes longer than other tests, but ends at the last row wanted: where the rows must be put
    // in order, or all of them tested, that comes first.
    stage exists;
    stage orders;
    const step* last = nullptr;
    first_wanted order = {};  // the last one
    bool may_fail = false;
    bool has_join = false;
    dataset rows;  // that the steps run on
};

}  // namespace vor::db::sql
