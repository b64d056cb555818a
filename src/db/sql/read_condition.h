// From the text of a condition to what it asks of a row: its column, and its operands as values of
// the column's type.

#pragma once

#include "db/sql/condition.h"
#include "db/sql/expr.h"

namespace vor::db::sql {

// For the where clause of one statement.
struct condition_reader {
    disk::db& database;
    const tab& table;
    const row_scope* outer;

    // A where_pri_expr without brackets. Runs the nested select that it may have. Null, after a
    // message, when something is wrong with it.
    condition_ptr read(const node& condition) const;

    // The same before it is certain that it matters: nothing is said and no select runs. Null when
    // one would have to, too.
    condition_ptr read_ahead(const node& condition) const;

    // Rows with such values in a column. They are of its type; for an integer any numbers will do.
    condition_ptr within(const xstring& column, const disk::bounds<val>& wanted) const;
};

}  // namespace vor::db::sql
