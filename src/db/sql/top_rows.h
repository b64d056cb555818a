// The first rows, in an order or without one: "order by a, b desc first 10", "first 10". Their keys
// alone tell which ones they are, so that nobody reads and sorts whole rows of which all but ten
// are dropped again.

#pragma once

#include "db/disk/tab.h"
#include "db/sql/evaluators.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

// With how many rows from the first on the "first 10", "nth 10" or "range 5 10" has enough that
// stands right behind a part of a select; 0 when something else does.
u64 first_behind(const node& select, const node& part);

class top_rows {
public:
    // table is null for a select without one.
    top_rows(const node& select_one, const disk::tab* table);

    // Whether the select_one asks for such rows, provided that its result has the table's columns
    // under their own names.
    bool is_asked() const { return count != 0 && of_table; }

    // For whoever finds the rows.
    first_wanted wanted() const {
        return {count, keys.size ? keys[0] : xstring(), descending, keys.size < 2};
    }

    // Leaves those that the statement will show, in the order they had.
    void keep(disk::id_list& ids) const;

    // The columns of a result that the order goes by. None when there is no order, or when not all
    // are there.
    adt::vector<u64> keys_in(const disk::dataset& result) const;

    // The places of the rows that the statement will show, ascending: count of more than that.
    using columns = adt::vector<const adt::vector<disk::val>*>;
    adt::vector<u64> places(const columns& by, u64 rows) const;
    bool leaves_all(u64 rows) const { return rows <= count; }

private:
    const disk::tab* table;
    const node* order = nullptr;
    disk::name_list keys;
    u64 count = 0;
    bool of_table = true;  // the keys are its columns
    bool descending = false;
};

}  // namespace vor::db::sql
