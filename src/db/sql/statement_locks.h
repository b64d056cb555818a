// All locks of one statement, taken once, before it runs. Evaluators lock nothing.
//
// They nest in this order:
//   1. sql::tmt: exclusive for what closes or replaces the files of columns (drop, alter,
//      truncate), shared for everything else;
//   2. the database's: shared. Exclusive, for a moment, to tidy up between two statements and to
//      put new files in place;
//   3. the right to make tables: shared for who makes one, exclusive for a backup and for who names
//      a table that doesn't exist: none may appear while the statement runs;
//   4. the tables', in the order of their names: exclusive for those that the statement changes,
//      shared for those it reads.
//   (5. the columns': the table operations take these themselves.)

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

    // Only the first one stays.
    void leave_tables();

private:
    using shared = std::shared_lock<util::fair_lock>;
    using exclusive = std::unique_lock<util::fair_lock>;

    // Released from the last to the first.
    shared running;
    exclusive alone;
    shared using_database;
    shared making;
    exclusive no_others_making;
    adt::vector<shared> reading;
    adt::vector<exclusive> changing;
};

}  // namespace vor::db::sql
