// The steps after a select, parsed once and run from left to right. Each changes the result set in
// place:
//
//   select * from o  join (select * from u on cust == uid)  inner on city == "x"  first 10
//                    effect::join                           effect::filter        effect::limit
//
// Each kind of step is a class, with a row in steps.cpp. It also says in advance what it will do,
// so that a select reads only the rows and columns needed (needed_rows.h). A step that says nothing
// runs on all of them.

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

// What a step does to the rows before it.
enum class effect : u8 {
    project,    // keeps all in order, with fewer columns or other names: a rename, too
    recompute,  // keeps all in order, with new values
    order,      // keeps all, sorted by the keys that its part names
    filter,     // tests each on its own; those that stay keep their order
    join,       // the same, and adds a partner's columns to those that stay
    distinct,   // keeps the first of equal rows
    limit,      // "first 10", "last 10", "nth 5", "range 5 8": counts them without reading any
    group,      // one row for each value of its keys, in their order
    other,      // anything else: nothing is known in advance, so a later limit saves no reading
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

    // needed: which of the rows it leaves are needed; the others may be missing. False: the
    // statement is refused. May be called several times, with different rows.
    virtual bool run(dataset& set, disk::portion needed) = 0;

    // The table that it has made, for the caller to add to the database.
    virtual std::unique_ptr<disk::tab> take_table() { return nullptr; }

    // ---- What it says in advance

    virtual effect does() const { return effect::other; }

    // Which rows it wants from the step before it: "range 5 8" wants the first 8. Asked before the
    // step after it is known, so this can't depend on `wanted`.
    virtual disk::portion wants() const { return {}; }

    // For a limit: which of this many rows it leaves.
    virtual positions leaves(u64 rows) const { return {0, rows}; }

    // Changes the columns as run() will. False when that isn't certain, or when new values could be
    // refused or depend on other rows.
    virtual bool change_columns(result_columns&) const { return does() != effect::other; }

    // Whether no row with these columns can cause the statement to be refused.
    virtual bool never_fails(const result_columns&) const { return false; }

    // Whether it leaves only the columns that it names.
    virtual bool leaves_named() const { return false; }

    // Whether it is so slow for each row that it should run after other filters.
    virtual bool is_slow() const { return false; }

    // Says which rows it can keep, so that the select looks for no others. False when later steps
    // must not do so: this one may be refused at a row, or print something about it, and that must
    // not get lost because a later step would drop the row.
    virtual bool narrow(narrowing&) const { return false; }

    // Makes the result for a whole table, of which the select shows these expressions, if an index
    // has it: "select * from t group count(a) by b". Otherwise returns false and changes nothing.
    virtual bool run_by_index(const disk::tab&, const node&, dataset&) const { return false; }

    disk::db& database;
    const row_scope* const outer;
    const node& part;
    disk::portion wanted = {};  // of the rows that it leaves: wants() of the next step
};

using step_ptr = std::unique_ptr<step>;
using step_list = std::list<step_ptr>;

// The steps of a select, or of a select_one within another. Of "project a first 10" the limit comes
// first.
step_list steps_of(disk::db& database, const node& select, const row_scope* outer);

// ---- The kinds, each in the file named after it or after a related one: step_order.cpp

using make_step = step_ptr(const step::context& in);
make_step order_step;
make_step inner_step, comparing_step, limit_step;  // step_filter.cpp
make_step exists_step;
make_step join_step, union_step;
make_step project_step, rename_step, recompute_step;  // step_columns.cpp
make_step group_step;
make_step into_step, export_step;  // step_output.cpp

}  // namespace vor::db::sql
