// All locks of one statement, taken once, before it runs. Evaluators lock nothing.
//
// They nest in this order:
//   1. sql::tmt: exclusive for what closes the files of columns (drop, alter) and while the tables
//      of a backup or script take their places, shared for all else;
//      (here tab::building, by whoever makes new files beside a table's columns; a large change,
//      which has the table already, only tries;)
//   2. the database's: shared. Exclusive when all tables are exchanged, and when nobody is there
//      for what a failure has interrupted;
//   3. the tables', in the order of their names: exclusive for those that the statement changes,
//      shared for those it reads;
//   4. the one of changes: shared for who changes or makes a table. Exclusive, for a moment, to
//      write out the journal and to put new files in place;
//   5. the one for tables that join the database: exclusive when one does, shared for a backup and
//      for who names a table that doesn't exist, as none may appear while the statement runs.
//   (6. the columns': the table operations take these themselves.)
//
// How long a statement will have them isn't known. Most sessions send statements like their last
// one again and again, so it is taken for as long as that one.

#pragma once

#include <mutex>
#include <shared_mutex>

#include "adt/map.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/disk/db.h"
#include "db/sql/statements.h"

namespace vor::db::sql {

using adt::string::xstring;
using table_list = adt::map<xstring, bool>;  // name -> whether the statement changes it

class statement_locks {
public:
    using clock = util::fair_lock::clock;

    // held: how long the session's last statement had its locks; at the end, how long this one had.
    statement_locks(disk::db& database, const node& statement, access needs, clock::duration& held);
    ~statement_locks() { held = clock::now() - since; }
    statement_locks(const statement_locks&) = delete;
    statement_locks& operator=(const statement_locks&) = delete;

    // False, with a line about it: the database is closed, or the statement makes a table from one
    // that doesn't exist.
    explicit operator bool() const { return good; }

    // For a large change, which is what is left to do: those of tables and all before them stay.
    // Answers whether others may read the changed table meanwhile. Not when the statement has read
    // one that comes behind it: the change would wait for who has come in and waits for that.
    bool keep_tables();

private:
    using shared = std::shared_lock<util::fair_lock>;
    using exclusive = std::unique_lock<util::fair_lock>;

    void take(disk::db& database, const node& statement, access needs);
    void lock(const disk::db& database, const table_list& tables, bool makes);
    shared share(util::fair_lock& lock) const;

    clock::duration& held;
    clock::time_point since;  // it has them
    bool good = false;
    bool reads_behind = false;  // a table that comes behind one it changes

    // Released from the last to the first.
    shared running;
    exclusive alone;
    shared using_database;
    adt::vector<shared> reading;
    adt::vector<exclusive> changing;
    shared changes;
    shared none_joins;
};

}  // namespace vor::db::sql
