// All locks of one statement, acquired once, before it runs. Evaluators lock nothing, except those
// of load, exec, backup and restore (access::none and access::columns in statements.h).
//
// They nest in this order:
//   1. sql::tmt: exclusive for what closes the files of columns (drop, alter) and while the tables
//      of a backup or script are put in place, shared for everything else;
//      (here tab::building, to build new files beside a table's columns; a large change, which
//      already has the table's lock, only tries to acquire it, or releases that lock to wait;)
//   2. db::lock: shared. Exclusive while the tables of a backup or script are put in place, and to
//      resume what a failure has interrupted, when nothing else uses the database;
//   3. tab::lock, in the order of the tables' names: exclusive for tables that the statement
//      changes, shared for those it reads;
//   4. db::changing: shared to change or make a table. Exclusive, for a moment, to write out the
//      journal and to put new files in place;
//   5. db::joining: exclusive to add a table to the database, shared for a backup and for a
//      statement that names a missing table, as none may appear while it runs.
//   (6. the columns' locks.)
// The operations of tables and of the database acquire the columns' locks themselves, and those
// that are exclusive in 2, 4 and 5. For db::go_on and journal::flush, tidy_up (sql.cpp) does it.
//
// So a select has 1 to 3 shared; an insert has 1, 2 and 4 shared and its table exclusive; a drop
// has 1 exclusive, 2 and 4 shared. The drop needs these two because tidy_up (sql.cpp) works between
// statements, without tmt.
//
// How long a statement will hold them isn't known in advance. Most sessions keep sending similar
// statements, so the time that the last one took is assumed.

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

    // held: how long the session's last statement held its locks; the destructor stores this one's.
    statement_locks(disk::db& database, const node& statement, access needs, clock::duration& held);
    ~statement_locks() { held = clock::now() - since; }
    statement_locks(const statement_locks&) = delete;
    statement_locks& operator=(const statement_locks&) = delete;

    // False, after a message: the database is closed, a table can't be used, or the statement makes
    // a table from one that doesn't exist.
    explicit operator bool() const { return good; }

    // For a large change, the only work left: releases the locks after those of tables. Returns
    // whether others may read the changed table meanwhile. Not if the statement has read a table
    // that comes after it: a new reader could wait for that one, and the change for the reader.
    bool keep_tables();

private:
    using shared = std::shared_lock<util::fair_lock>;
    using exclusive = std::unique_lock<util::fair_lock>;

    void take(disk::db& database, const node& statement, access needs);
    void lock(const disk::db& database, const table_list& tables, bool makes);
    shared share(util::fair_lock& lock) const;

    clock::duration& held;
    clock::time_point since;  // when it got the locks
    bool good = false;
    bool reads_behind = false;  // a table that comes after one it changes

    // Released from the last to the first.
    shared running;  // tmt, as is the next one
    exclusive alone;
    shared using_database;
    adt::vector<shared> reading;     // tables
    adt::vector<exclusive> writing;  // tables
    shared changes;                  // db::changing
    shared none_joins;
};

}  // namespace vor::db::sql
