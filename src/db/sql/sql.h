// The SQL engine: statement text in, result set out.
//
//   text -> syntax tree -> locks -> the evaluator of the statement -> result set
//
// statements.cpp has a row for each statement, evaluators.h the functions that run them.

#pragma once

#include <atomic>
#include <memory>

#include "adt/xstring.h"
#include "db/dataset.h"
#include "db/disk/db.h"
#include "db/sql/statement_text.h"
#include "db/sql/tree.h"
#include "util/fair_lock.h"

namespace vor::db::disk {
class large_change;
}

namespace vor::db::sql {

using adt::string::xstring;
using adt::string::xstring_view;
using disk::dataset;

enum class access : u8;

// Only one thread at a time may use an engine object; any number of engines can share a database.
class sql : public statement_text {
public:
    enum class after_failure : u8 { go_on, stop };

    // in_script: what a script does when one of its statements fails.
    explicit sql(disk::db& database, after_failure in_script = after_failure::go_on)
        : database(database), in_script(in_script) {}

    // Runs one statement; out is cleared first. False: it was refused or failed, and nothing has
    // changed. Only an import and a script keep what they had done before that.
    bool execute(const xstring_view& text, dataset& out);

    // Runs a script, each statement with its own locks and commit unit. Reports those that fail.
    // False when the text is empty, part of it is not a statement or a failure stopped it.
    bool exec_from_str(const xstring_view& script);
    bool exec_from_path(const xstring& path);  // false also for a file it can't read

    // The statement lock, one for the process. Each statement takes it with its other locks
    // (db/sql/statement_locks.h).
    static util::fair_lock tmt;

    // Set when the process ends: statements that still wait for their locks fail.
    static std::atomic<bool> ending;

    disk::db& database;

    // When set, a script may only make tables and fill them. Any other statement ends it, without a
    // message, and clears this.
    bool only_makes_tables = false;

    // How long the last statement held its locks (db/sql/statement_locks.h). A new session's
    // statements can't be assumed to be short.
    util::fair_lock::clock::duration held_locks = util::fair_lock::a_moment;

    // Where a statement's evaluator may leave a change that needs fewer locks. Null: the change
    // must be made at once. run() sets this for each statement.
    std::unique_ptr<disk::large_change>* later = nullptr;

private:
    bool execute(const node& tree, dataset& out);
    bool run(const node& statement, access needs, dataset& out);
    struct script_part;
    bool insert_first_rows(script_part& now, const char* end);

    const after_failure in_script;
    algorithm::cfg_parser::syntax_tree memory;  // for the trees of short statements
};

}  // namespace vor::db::sql
