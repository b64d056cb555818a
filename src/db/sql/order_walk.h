// Where only the first rows of an order are wanted, a walk in that order races with the conditions.
//
//   where a > 5 && b == 2 order by a asc first 10
//
// The way of this walk is a > 5, from the smallest a on, and it tests the rows there for b == 2. It
// wins when ten of the first rows on its way pass. When b == 2 is rare, the index of b wins.

#pragma once

#include "db/sql/where.h"

namespace vor::db::sql {

class order_walk {
public:
    order_walk(const tab& table, all_of& conditions, const top_n& top);

    // Finds the top rows, and perhaps others. Answers whether no row is missing. They come as the
    // conditions alone give them; when the only one is about the column of the order, perhaps by
    // their ids.
    bool find(id_list& out);

private:
    bool find_all(id_list& out, u64 most = condition::everything);
    bool race(id_list& out);
    bool walk_far(id_list& out);
    bool walk(u64 most, id_list& out);
    bool look_at(u64 most, id_list& out);
    bool look_without_order(u64 most, id_list& out);
    bool add_equal(u64 most, id_list& out);
    void find_before(const val& v, u64 most, id_list& out) const;
    bool keeps_enough(id_list& ids);

    const tab& table;
    all_of& conditions;
    const top_n& top;
    const value_range* const result_order;  // conditions.ordered_by()
    const value_range* const fulfilled;     // a > 5: all rows on the way fulfil it; or null
    const value_range way;                  // the same, or all values of the column
    const bool tests_rows;                  // there are other conditions: b == 2
    disk::row_stretch stretch;              // holds all rows that fulfil the conditions
    bool got_all = true;                    // no row is missing among those found last
};

}  // namespace vor::db::sql
