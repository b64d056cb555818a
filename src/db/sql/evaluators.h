// The functions that run statements. statements.cpp says which one each needs.
//
// An evaluator gets its statement's node and returns whether it succeeded; messages go to standard
// output. It takes no lock (statement_locks.h): nobody else changes the tables that its statement
// names, or uses those that it changes.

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

// select: a select or a select_one node. outer: the current row of the enclosing statement, or
// null. found: the rows to show, in place of those that its where finds. No step may count rows
// then, as "first 10" does.
bool eval_select(disk::db& database, const node& select, dataset& out, const row_scope* outer,
                 const id_list* found = nullptr);
// Whether a select shows one row for each row that its where finds.
bool shows_each_row(const node& select, const tab& table, const row_scope* outer);
// Sets `any` to whether the select finds a row, often without looking for the others.
bool finds_rows(disk::db& database, const node& select, const row_scope* outer, bool& any);
// Evaluates a select's expressions for rows of a table, or without one. some: only these columns of
// the result.
bool select_exprs(const node& exprs, const row_source& rows, dataset& out,
                  const adt::vector<u64>* some = nullptr);

// ---- change.cpp
bool eval_insert(sql& engine, const node& statement, dataset& out);
bool eval_update(sql& engine, const node& statement, dataset& out);
bool eval_delete(sql& engine, const node& statement, dataset& out);
bool eval_atom_exec(sql& engine, const node& statement, dataset& out);

// Inserts the rows that an insert lists into the table or, if `first` isn't null, adds them to it.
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

// Makes a table that isn't part of the database yet: db::make_tab. Null, after a message, when the
// name can't be used.
std::unique_ptr<tab> new_table(disk::db& database, const xstring& name);

// The table that a statement names. Null, after a message, when it doesn't exist.
tab* table_of(const disk::db& database, const node& statement);
// The same without a message, for a select, which may name none.
const tab* table_in(const disk::db& database, const node& select_one);

// ---- files.cpp, restore.cpp. backup, load, exec and restore are called without any lock or
// commit unit, load_csv with a commit unit, but only the statement lock.
bool eval_import(sql& engine, const node& statement, dataset& out);
bool eval_load_csv(sql& engine, const node& statement, dataset& out);
bool eval_save(sql& engine, const node& statement, dataset& out);
bool eval_backup(sql& engine, const node& statement, dataset& out);
bool eval_load(sql& engine, const node& statement, dataset& out);
bool eval_exec(sql& engine, const node& statement, dataset& out);
bool eval_restore(sql& engine, const node& statement, dataset& out);

}  // namespace vor::db::sql
