// What follows a select, read once and from left to right. Each step changes the result set in
// place:
//
//   select * from o  join (select * from u on cust == uid)  inner on city == "x"  first 10
//                    effect::join                           effect::filter        effect::limit
//
// Each kind of step is a class, with a row in steps.cpp. It also tells beforehand what it will do,
// so that a select reads only the rows and columns that are needed (needed_rows.h). One that tells
// nothing runs on all of them.

#pragma once

#include <list>
#include <memory>

#include "db/dataset.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/sql/literals.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

using disk::dataset;

class narrowing;
struct result_columns;
struct row_scope;

// What a step makes of the rows in front of it.
enum class effect : u8 {
    project,    // all stay in their order, with fewer columns or other names: a rename, too
    recompute,  // all stay in their order and get new values
    order,      // all stay, by the keys that its part names
    filter,     // each is looked at alone; those that stay keep their order
    join,       // the same, and those that stay get the columns of a partner
    distinct,   // of equal rows the first one stays
    limit,      // "first 10", "last 10", "nth 5", "range 5 8": it counts them and looks at none
    group,      // one row for each value of its keys, in their order
    other,      // anything else: nothing can be told beforehand
};

class step {
public:
    static constexpr u64 everything = ~u64{0};

    struct context {
        disk::db& database;
        const row_scope* outer;  // the row that the enclosing statement looks at, or null
        const node& part;        // the step's own text
    };

    explicit step(const context& in) : database(in.database), outer(in.outer), part(in.part) {}
    virtual ~step() = default;
    step(const step&) = delete;
    step& operator=(const step&) = delete;

    // needed: so many of the rows that it leaves; the others may be missing. False: the statement
    // is refused. It may run several times, on other rows.
    virtual bool run(dataset& set, disk::portion needed) = 0;

    // The table that it has made, for whoever lets it join the database.
    virtual std::unique_ptr<disk::tab> take_table() { return nullptr; }

    // ---- What it tells beforehand

    virtual effect does() const { return effect::other; }

    // How many rows it wants from the step in front of it: "range 5 8" wants the first 8.
    virtual disk::portion wants() const { return {}; }

    // A limit: which of so many rows it leaves.
    virtual positions leaves(u64 rows) const { return {0, rows}; }

    // Does to the columns what run() will do. False when that isn't certain, or when new values
    // could be refused or depend on other rows.
    virtual bool change_columns(result_columns&) const { return does() != effect::other; }

    // Whether no row with such columns can have the statement refused.
    virtual bool never_fails(const result_columns&) const { return false; }

    // Whether none but the columns that it names are left.
    virtual bool leaves_named() const { return false; }

    // Whether it takes so long for each row that it should come behind other filters.
    virtual bool is_slow() const { return false; }

    // Tells which rows it can leave, so that the select looks for no others. False when the steps
    // behind it must not tell theirs: this one may be refused at a row, or print something about
    // it, and that must not get lost because a later one would drop that row.
    virtual bool narrow(narrowing&) const { return false; }

    // The result for a whole table, of which the select shows these expressions, when an index has
    // it: "select * from t group count(a) by b". Else false, without a change.
    virtual bool run_by_index(const disk::tab&, const node&, dataset&) const { return false; }

    disk::db& database;
    const row_scope* const outer;
    const node& part;
    disk::portion wanted = {};  // of the rows that it leaves: what the next step wants()
};

using step_ptr = std::unique_ptr<step>;
using step_list = std::list<step_ptr>;

// Those of a select, or of a select_one within another. Of "project a first 10" the limit comes
// first.
step_list steps_of(disk::db& database, const node& select, const row_scope* outer);

// ---- The kinds, each in the file that is named after it or its next of kin: step_order.cpp

using make_step = step_ptr(const step::context& in);
make_step order_step;
make_step inner_step, comparing_step, limit_step;  // step_filter.cpp
make_step exists_step;
make_step join_step, union_step;
make_step project_step, rename_step, recompute_step;  // step_columns.cpp
make_step group_step;
make_step into_step, export_step;  // step_output.cpp

}  // namespace vor::db::sql
