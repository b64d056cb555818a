// "inner on a > 5 first 10": the rows that will be shown, found before whole rows are read. All are
// tried, or a failure in a later one would go unseen, but only by the columns that decide.

#pragma once

#include <functional>

#include "db/disk/tab.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

// Leaves the first rows that pass. The test gets blocks of them, which have these columns: it drops
// the others, or fails.
bool first_passing(u64 count, const disk::tab& table, const disk::name_list& columns,
                   disk::id_list& ids, const std::function<bool(disk::dataset&)>& pass);

// The same for a filter behind a select that shows these columns of the table. Where no "first 10"
// stands behind the filter, all rows stay.
bool keep_first_passing(disk::db& database, const node& select_one, const disk::tab& table,
                        const disk::name_list& shown, disk::id_list& ids);

}  // namespace vor::db::sql
