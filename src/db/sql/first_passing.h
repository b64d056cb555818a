// "inner on a > 5 first 10", "exists (...) first 10", "join (...) first 10": the rows that will be
// shown, found before whole rows are read. A test looks at them portion by portion, and only at the
// columns that decide. The filter or join still runs on the rows that are found here, so they may
// come untested.

#pragma once

#include <functional>
#include <memory>

#include "db/disk/tab.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

class row_test {
public:
    virtual ~row_test() = default;

    // Drops the rows of a portion that don't pass; or fails, and with it the statement.
    virtual bool pass(disk::dataset& rows) = 0;
    // Whether a later row can: then all must be tried, or that would go unseen.
    virtual bool can_fail() const = 0;

    u64 count = 0;            // the first so many that pass are wanted
    disk::name_list columns;  // that it looks at
};

// That of a filter behind a select which shows these columns of the table. Null when there is none
// with a "first 10" behind it.
std::unique_ptr<row_test> filter_test(disk::db& database, const node& select_one,
                                      const disk::tab& table, const disk::name_list& shown);

// Whether a part gives other rows each time it runs: asked beforehand, it tells nothing.
bool is_random(const node& part);

// Finds the rows to try, at least the first so many of them if there are; or fails.
using row_finder = std::function<bool(u64 most, disk::id_list& out)>;

// The first ones that pass; all, untested, when there are no more than wanted.
bool find_first_passing(const row_finder& find, row_test& test, const disk::tab& table,
                        disk::id_list& out);

}  // namespace vor::db::sql
