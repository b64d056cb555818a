// All locks of one statement, taken once, before it runs. Evaluators lock nothing.
//
// They nest in this order:
//   1. sql::tmt: exclusive for atom_exec and for what closes or replaces the files of columns
//      (drop, alter, truncate, load from csv), shared for everything else;
//   2. the database's: exclusive to create a table and for a backup, shared for everything else;
//   3. the tables', in the order of their names: exclusive for the one that the statement changes,
//      shared for those it reads. None when 1 or 2 is exclusive: nobody else is in there.
//   (4. the columns': the table operations take these themselves.)

#pragma once

#include <mutex>
#include <shared_mutex>

#include "adt/vector.h"
#include "db/disk/db.h"
#include "db/sql/statements.h"

namespace vor::db::sql {

class statement_locks {
public:
    statement_locks(disk::db& database, const node& statement, access needs);

private:
    using shared = std::shared_lock<util::fair_lock>;
    using exclusive = std::unique_lock<util::fair_lock>;

    // Released from the last to the first.
    shared running;
    exclusive alone;
    shared using_database;
    exclusive changing_database;
    adt::vector<shared> reading;
    exclusive changing;
};

}  // namespace vor::db::sql
