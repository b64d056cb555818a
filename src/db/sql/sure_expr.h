// Whether an expression can be refused at some row. A statement that needs only the first rows may
// stop there when it can't.

#pragma once

#include "db/disk/tab.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

// Whatever the columns of the table hold, the expression has a value for each row or is NULL.
bool never_fails(const node& expr, const disk::tab& table);

}  // namespace vor::db::sql
