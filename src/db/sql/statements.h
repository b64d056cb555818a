// The table of statements: what each one locks and which function runs it.

#pragma once

#include "db/dataset.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

class sql;

enum class access : u8 {
    refused,  // no such statement, or an into where no table can be made
    none,     // takes locks itself
    tables,   // shared, except for those that a statement within it changes
    change,   // the one that it changes exclusive, others shared
    make,     // tables shared, and it makes one
    all,      // every table shared
    columns,  // tmt shared, so that no column is added or dropped; takes other locks itself
    alone,    // tmt exclusive
};

access access_of(const node& statement);
// Whether a part is a statement that changes the table it names.
bool changes_table(const node& part);

// Runs the statement, whose locks the caller holds. False: it was refused or failed.
bool evaluate(sql& engine, const node& statement, disk::dataset& out);

}  // namespace vor::db::sql
