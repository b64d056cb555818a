// The first rows in an order by a column of their partners:
//
//   select * from play join (select * from track on track == tid) order by year desc first 10
//
// The index of year tells which tracks come first, the index of `track` which plays have them.

#pragma once

#include "db/sql/condition.h"
#include "db/sql/result_columns.h"

namespace vor::db::sql {

struct partner_order {
    result_columns::join_keys keys;
    result_columns::column by = {};  // of the partners

    bool is_usable() const;  // the columns are stored, and the keys have one type

    // Finds the rows of the wanted partners, and perhaps of more, sorted by id. Returns false when
    // reading all rows is faster.
    bool find(disk::portion partners, id_list& out) const;

private:
    bool find_rows(const id_list& partners, id_list& out) const;
};

}  // namespace vor::db::sql
