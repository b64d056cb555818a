// More functions for names and literals (db/sql/literals.h), for programs that read statements
// themselves.

#pragma once

#include "db/sql/expr.h"
#include "db/sql/literals.h"

namespace vor::db::sql {

// An integer node as a value of that type, whatever its suffix says. NULL when it doesn't fit.
disk::val eval_int(const node& integer, const disk::val_info& type);

bool eval_bool(const node& boolean);

// The name in a field_or_table_string node; empty for any other.
xstring eval_fod_str(const node& name);

// The first table_name at or below a node; null when there is none.
const node* tab_name(const node& part);

// Whether the name refers to a value of an enclosing row.
bool is_valid_field(const xstring& name, const row_scope* scope);

}  // namespace vor::db::sql
