// Expressions. One is evaluated for many rows at once, into a column of values: one for each row,
// or a single one where it is the same for all (constants, totals).
//
// Where there are no rows, an expression has no values, except for what is computed without a
// column and for count, which is 0.

#pragma once

#include "db/dataset.h"
#include "db/disk/tab.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

using adt::string::xstring;
using disk::dataset;

// A row whose values can be named beside the columns, and come before them.
struct row_scope {
    const dataset& set;
    u64 row;
    bool marked = false;               // its names have a "_" in front
    const row_scope* outer = nullptr;  // asked when this one has no such name
};

// The value that has this name in the scope; null when there is none.
const disk::val* find_in(const row_scope* scope, const xstring& name);

// What names and row functions refer to.
struct row_source {
    // Rows of a table, or none ...
    const disk::tab* table = nullptr;
    const disk::id_list* ids = nullptr;
    bool constant = false;  // names the table only: what its rows have is refused
    bool unread = false;    // all rows of the table: only known totals and constants answer
    // ... or a run of rows of a result set.
    const dataset* set = nullptr;
    u64 from = 0;
    u64 to = 0;

    const row_scope* scope = nullptr;
    // Every row of the set is to get what it would get as the only one. Where that can't be told,
    // the expression fails. Only for what suits_each says (sure_expr.h).
    bool each = false;

    u64 rows() const { return set ? to - from : ids ? ids->size : 0; }
};

// Every operator level of the grammar, from expr down. out is empty on entry. False: a name that
// stands for nothing, or operands that don't go together; a line says so.
bool eval_expr(const node& expr, const row_source& rows, dataset::col& out);

bool calls_function(const node& part, const char* name);

// The name of a column of these rows, when an expression or a list of them is nothing but that;
// else null.
const node* column_in(const node& part, const row_source& rows);

// The alias, or the text as it was written.
xstring name_of_expr(const node& expr);

// The one value of a constant_expr; NULL when it has none. False as above.
bool eval_constant_expr(const node& constant_expr, const disk::tab* table, const row_scope* scope,
                        disk::val& out);

// The operator in front of the "=" of an assignment; col_op::agn when there is none.
disk::col_op operator_of(const node& agn_expr);

// Which of a result's columns a field_name or field node means: the one of that name, else one that
// was selected by the name in [ ] and is called by that text. npos: none.
u64 column_of(const disk::name_list& columns, const node& name);
// The same; false, with its name told, when there is none.
bool find_column(const dataset& set, const node& name, u64& out);
// Those that a list names.
bool find_columns(const dataset& set, const node& list, adt::vector<u64>& out);

// Whether a result's column could be the one that a name means.
bool is_called(const xstring& column, const xstring& name);

// The name of a result's column as a table and a file have it: without [ ] and escapes.
xstring stored_name(const xstring& name);

}  // namespace vor::db::sql
