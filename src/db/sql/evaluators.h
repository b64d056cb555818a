// What runs the statements. statements.cpp says which function each one needs.
//
// An evaluator gets its statement's node and answers whether it succeeded; what it has to say goes
// to standard output. It takes no lock (statement_locks.h): the tables that its statement names
// stay as they are, and those it changes belong to it alone.

#pragma once

#include "db/disk/tab.h"
#include "db/sql/sql.h"

namespace vor::db::sql {

using disk::id_list;
using disk::tab;

struct row_scope;
struct row_source;

// ---- select.cpp
bool eval_select(sql& engine, const node& select, dataset& out);

// select: a select or a select_one. outer: the row that the enclosing statement looks at, or null.
// found: the rows that it shows, in place of what its where finds. No step may count them, then, as
// a "first 10" does.
bool eval_select(disk::db& database, const node& select, dataset& out, const row_scope* outer,
                 const id_list* found = nullptr);
// Whether a select shows a row for each one that its where finds.
bool shows_each_row(const node& select, const tab& table, const row_scope* outer);
// Whether it finds a row: often without looking for the others.
bool finds_rows(disk::db& database, const node& select, const row_scope* outer, bool& any);
// The result for the rows of a table that were found; or without a table. some: of its columns only
// these.
bool select_exprs(const node& exprs, const row_source& rows, dataset& out,
                  const adt::vector<u64>* some = nullptr);

// ---- change.cpp
bool eval_insert(sql& engine, const node& statement, dataset& out);
bool eval_update(sql& engine, const node& statement, dataset& out);
bool eval_delete(sql& engine, const node& statement, dataset& out);
bool eval_atom_exec(sql& engine, const node& statement, dataset& out);

// The rows of an insert that lists them go into the table, or join the others in first.
bool insert_values(const node& insert, tab& table, tab::first_rows* first);

// ---- define.cpp
bool eval_create(sql& engine, const node& statement, dataset& out);
bool eval_alter(sql& engine, const node& statement, dataset& out);
bool eval_drop(sql& engine, const node& statement, dataset& out);
bool eval_truncate(sql& engine, const node& statement, dataset& out);
bool eval_show_tabs(sql& engine, const node& statement, dataset& out);
bool eval_fields_of(sql& engine, const node& statement, dataset& out);
bool eval_rows_of(sql& engine, const node& statement, dataset& out);
bool eval_cols_of(sql& engine, const node& statement, dataset& out);

// A table that isn't part of the database yet: db::make_tab. Null, with a line printed, when there
// can be none of that name.
std::unique_ptr<tab> new_table(disk::db& database, const xstring& name);

// The table that a statement is about. Null, with a line printed, when there is none.
tab* table_of(const disk::db& database, const node& statement);
// The same in silence, for a select, which may name none.
const tab* table_in(const disk::db& database, const node& select_one);

// ---- files.cpp, restore.cpp. backup, load, exec and restore are called without any lock and
// without a commit unit.
bool eval_import(sql& engine, const node& statement, dataset& out);
bool eval_load_csv(sql& engine, const node& statement, dataset& out);
bool eval_save(sql& engine, const node& statement, dataset& out);
bool eval_backup(sql& engine, const node& statement, dataset& out);
bool eval_load(sql& engine, const node& statement, dataset& out);
bool eval_exec(sql& engine, const node& statement, dataset& out);
bool eval_restore(sql& engine, const node& statement, dataset& out);

}  // namespace vor::db::sql
