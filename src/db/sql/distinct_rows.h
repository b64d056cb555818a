// "select a from t all_each on distinct": an index has equal values side by side and the first row
// of each in front, so leaps from value to value find the rows that will be shown. Also when all
// values differ, that takes less time than comparing them.

#pragma once

#include "db/disk/tab.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

// Whether a select_one takes all rows of its table and begins with that filter.
bool drops_repeated(const node& select_one);

// The rows that the filter leaves of a result with these columns of the table. False when there are
// none, or when it has to look for them itself.
bool find_distinct(const disk::tab& table, const disk::name_list& columns, disk::id_list& out);

}  // namespace vor::db::sql
