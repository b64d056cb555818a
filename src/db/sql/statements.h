// The table of statements: what each one locks and which function runs it.

#pragma once

#include "db/dataset.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

class sql;

enum class access : u8 {
    refused,  // no such statement, or an into where no table can be made
    none,     // takes locks itself
    tables,   // those it changes exclusive, those it reads shared
    make,     // the same, and makes one
    all,      // every table shared
    columns,  // only that no column comes or goes
    alone,    // tmt exclusive
};

access access_of(const node& statement);

// Runs the statement, which has its locks. False: it was refused or failed.
bool evaluate(sql& engine, const node& statement, disk::dataset& out);

}  // namespace vor::db::sql
