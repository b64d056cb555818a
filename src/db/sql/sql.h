// The SQL engine: statement text in, result set out.
//
//   text -> syntax tree -> locks -> the evaluator of the statement -> result set
//
//   sql.cpp       execute: parsing, dispatch, locks, the commit unit; scripts
//   select.cpp    select, join, union, into, export        where.cpp   conditions to row ids
//   post.cpp      what follows a select: order, group ...  expr.h      expressions
//   change.cpp    insert, update, delete, atom_exec        define.cpp  tables and columns
//   files.cpp     import, load, save, exec, backup         restore.cpp restore
//
// An evaluator gets its statement's node and answers whether it succeeded; what it has to say goes
// to standard output. It takes no lock (db/sql/statement_locks.h): the tables that its statement
// names stay as they are, and those it changes belong to it alone.

#pragma once

#include <atomic>

#include "adt/xstring.h"
#include "db/dataset.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/sql/tree.h"
#include "util/fair_lock.h"

namespace vor::db::sql {

using adt::string::xstring;
using adt::string::xstring_view;
using disk::dataset;
using disk::id_list;
using disk::tab;

enum class access : u8;
struct row_scope;

// One thread at a time uses an engine object; any number of them work on one database.
class sql {
public:
    enum class after_failure : u8 { go_on, stop };

    // in_script: what a script does when one of its statements fails.
    explicit sql(disk::db& database, after_failure in_script = after_failure::go_on)
        : database(database), in_script(in_script) {}

    // Runs one statement; out is cleared first. False: it was refused or failed, and nothing has
    // changed. Only an import and a script keep what they had done before that.
    bool execute(const xstring_view& text, dataset& out);

    // Runs statement after statement, each with its own locks and commit unit. One that fails is
    // reported; false when the text is empty, a part of it is no statement or a failure stopped it.
    bool exec_from_str(const xstring_view& script);
    bool exec_from_path(const xstring& path);  // files.cpp; false also for a file it can't read

    // The statement lock, one for the process. Each statement takes it with its other locks
    // (db/sql/statement_locks.h).
    static util::fair_lock tmt;

    // The process ends: statements that still wait for their locks fail.
    static std::atomic<bool> ending;

private:
    bool execute(const node& tree, dataset& out);
    bool run(const node& statement, access needs, dataset& out);
    bool dispatch(const node& statement, dataset& out);
    struct script_part;
    bool insert_first_rows(script_part& now, const char* end);

    // --- select.cpp. outer: the row that the enclosing statement looks at, or null.
    bool eval_select(const node& select, dataset& out, const row_scope* outer);
    bool eval_select_one(const node& select_one, dataset& out, const row_scope* outer);
    bool eval_expand_h(const node& join, dataset& out, const row_scope* outer);
    bool eval_expand_v(const node& join, dataset& out, const row_scope* outer);
    bool store_as_table(const node& select_one, const dataset& rows, std::unique_ptr<tab>& made);
    bool eval_export(const node& clause, const dataset& set);

    // --- post.cpp: change a result set in place.
    bool eval_dataset_post(const node& post, const node& select, dataset& set);
    bool eval_filter(const node& filter, dataset& set);
    bool eval_exists_expr(const node& filter, dataset& set);

    // --- where.cpp: ids of the rows that fulfil a condition; of all rows without one.
    bool select_where(const tab* table, const node* where, id_list& out, const row_scope* outer);
    class conditions;

    // --- change.cpp
    bool eval_insert(const node& statement);
    bool eval_update(const node& statement);
    bool eval_delete(const node& statement, bool in_atom_exec);
    bool eval_atom_exec(const node& statement);
    bool insert_values(const node& statement, tab& table, tab::first_rows* first);
    bool insert_query(const node& statement, const node& select, tab& table);

    // --- define.cpp
    bool eval_create(const node& statement);
    bool eval_alter(const node& statement);
    bool eval_drop(const node& statement);
    bool eval_truncate(const node& statement);
    bool eval_show_tabs(dataset& out);
    bool eval_fields_of(const node& statement, dataset& out);
    bool eval_rows_of(const node& statement, dataset& out);
    bool eval_cols_of(const node& statement, dataset& out);

    // --- files.cpp, restore.cpp. load, exec and restore are called without any lock and without a
    // commit unit.
    bool eval_import(const node& statement);
    bool eval_load_csv(const node& statement);
    bool eval_save(const node& statement);
    bool eval_backup(const node& statement);
    bool eval_load(const node& statement);
    bool eval_exec(const node& statement);
    bool eval_restore(const node& statement);

    // The table that a statement is about. Null, with a line printed, when there is none.
    tab* table_of(const node& statement) const;

    disk::db& database;
    const after_failure in_script;
};

}  // namespace vor::db::sql
