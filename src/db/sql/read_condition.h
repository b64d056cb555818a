// Turns the text of a condition into its test of a row: a column, and operands of its type.

#pragma once

#include "db/sql/condition.h"
#include "db/sql/expr.h"

namespace vor::db::sql {

// For the where clause of one statement.
struct condition_reader {
    disk::db& database;
    const tab& table;
    const row_scope* outer;

    // Reads a where_pri_expr without brackets, and runs its nested select, if any. Null, after a
    // message, when something is wrong with it.
    condition_ptr read(const node& condition) const;

    // The same before it is certain that the condition matters: prints nothing and runs no select.
    // Null also when a select would have to run.
    condition_ptr read_ahead(const node& condition) const;

    // Rows whose value in a column is within bounds. The bounds have the column's type; for an
    // integer column any numbers will do.
    condition_ptr within(const xstring& column, const disk::bounds<val>& wanted) const;
};

}  // namespace vor::db::sql
