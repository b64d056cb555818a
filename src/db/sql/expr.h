// Expressions. Each is evaluated for many rows at once, into a column of values: one for each row,
// or a single one if it is the same for all (constants, totals).
//
// Without rows, an expression has no values, unless it is computed without a column or is a count,
// which is 0.

#pragma once

#include "db/dataset.h"
#include "db/disk/tab.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

using adt::string::xstring;
using disk::dataset;

// A row whose values can be named, too. They take precedence over the columns.
struct row_scope {
    const dataset& set;
    u64 row;
    bool marked = false;               // its names have a "_" in front
    const row_scope* outer = nullptr;  // searched when this row has no such name
};

// The value that has this name in the scope; null when there is none.
const disk::val* find_in(const row_scope* scope, const xstring& name);

// What names and row functions refer to.
struct row_source {
    // Rows of a table, or none ...
    const disk::tab* table = nullptr;
    const disk::id_list* ids = nullptr;
    bool constant = false;  // only now_id() may use the table: columns and row ids are refused
    bool unread = false;    // all rows of the table: only known totals and constants succeed
    // ... or a run of rows of a result set.
    const dataset* set = nullptr;
    u64 from = 0;
    u64 to = 0;

    const row_scope* scope = nullptr;
    // Each row of the set gets the value that it would get as the only row. Where that can't be
    // determined, evaluation fails. Only for expressions that pass suits_each (sure_expr.h).
    bool each = false;

    u64 rows() const { return set ? to - from : ids ? ids->size : 0; }
};

// Evaluates an expr node, with every operator level below it. out is empty on entry. Returns false,
// after a message, for an unknown name or operands that don't go together.
bool eval_expr(const node& expr, const row_source& rows, dataset::col& out);

bool calls_function(const node& part, const char* name);

// The name, if an expression or a list of them is nothing but a column of these rows; else null.
const node* column_in(const node& part, const row_source& rows);

// The alias, or the text as it was written.
xstring name_of_expr(const node& expr);

// The one value of a constant_expr; NULL when it has none. False as above.
bool eval_constant_expr(const node& constant_expr, const disk::tab* table, const row_scope* scope,
                        disk::val& out);

// The operator in front of the "=" of an assignment; col_op::agn when there is none.
disk::col_op operator_of(const node& agn_expr);

// The index of the result column that a field_name or field node means: the one with that name,
// otherwise the one with that name in [ ], as `select [a b]` names it. npos: none.
u64 column_of(const disk::name_list& columns, const node& name);
// The same, but returns false, after a message, when there is none.
bool find_column(const dataset& set, const node& name, u64& out);
// The same for all names in a list.
bool find_columns(const dataset& set, const node& list, adt::vector<u64>& out);

// Whether a result's column could be the one that a name means.
bool is_called(const xstring& column, const xstring& name);

// A result column's name as tables and files store it: without [ ] and escapes.
xstring stored_name(const xstring& name);

}  // namespace vor::db::sql
