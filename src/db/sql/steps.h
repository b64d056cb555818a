// What follows a select, read once and from left to right: "order by a asc", "inner on b > 5",
// "join (...)", "first 10". Each step changes the result set in place.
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
    columns,   // all stay in their order, but not all columns, or with other names
    values,    // all stay in their order and get new values
    order,     // all stay, by the keys that its part names
    filter,    // each is looked at alone; those that stay keep their order
    partners,  // the same, and those that stay get more columns
    distinct,  // of equal rows the first one stays
    places,    // it counts them and looks at none
    groups,    // one row for each value of such keys, in their order
    other,
};

class step {
public:
    static constexpr u64 everything = ~u64{0};

    struct place {
        disk::db& database;
        const row_scope* outer;
        const node& part;
    };

    explicit step(const place& at) : database(at.database), outer(at.outer), part(at.part) {}
    virtual ~step() = default;
    step(const step&) = delete;
    step& operator=(const step&) = delete;

    // Of the rows that it leaves, those that aren't needed may be missing. False: the statement is
    // refused. It may run several times, on other rows.
    virtual bool run(dataset& set, disk::portion needed) = 0;

    // The table that it has made, for whoever lets it join the database.
    virtual std::unique_ptr<disk::tab> take_table() { return nullptr; }

    // ---- What it tells beforehand

    virtual effect does() const { return effect::other; }

    // How many of the rows in front of it it needs: the first so many, or the last.
    virtual disk::portion enough() const { return {}; }

    // Where it looks at none: which of so many rows it leaves.
    virtual places leaves(u64 rows) const { return {0, rows}; }

    // From the columns in front of it to those behind it. False when these aren't certain, or when
    // new values could be refused or depend on other rows.
    virtual bool follow(result_columns&) const { return does() != effect::other; }

    // Whether no row with such columns can have the statement refused.
    virtual bool never_fails(const result_columns&) const { return false; }

    // Whether none but the columns that it names are left.
    virtual bool leaves_named() const { return false; }

    // Whether it takes so long for each row that it should come behind other filters.
    virtual bool is_slow() const { return false; }

    // Tells which rows it leaves at most. False when later steps must not tell theirs: this one
    // could be refused at a row that they drop, or say something about it, and that must not get
    // lost.
    virtual bool narrow(narrowing&) const { return false; }

    // Runs on all rows of a table, of which a select shows these expressions, where an index knows
    // the answer. Else false, without a change.
    virtual bool run_on(const disk::tab&, const node&, dataset&) const { return false; }

    disk::db& database;
    const row_scope* const outer;
    const node& part;
    // Of the rows that it leaves, those behind it need the first so many, or the last.
    disk::portion wanted = {};
};

using step_ptr = std::unique_ptr<step>;
using step_list = std::list<step_ptr>;

// Those of a select, or of a select_one within another. Of "project a first 10" the range comes
// first.
step_list steps_of(disk::db& database, const node& select, const row_scope* outer);

// ---- The kinds, each in the file that is named after it or its next of kin: step_order.cpp

using make_step = step_ptr(const step::place& at);
make_step order_step;
make_step inner_step, comparing_step, range_step;  // step_filter.cpp
make_step exists_step;
make_step join_step, union_step;
make_step project_step, rename_step, recompute_step;  // step_columns.cpp
make_step group_step;
make_step into_step, export_step;  // step_output.cpp

}  // namespace vor::db::sql
