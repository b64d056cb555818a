// If only the first rows of an order are wanted, a walk in that order races with the conditions.
//
//   where a > 5 && b == 2 order by a asc first 10
//
// The walk's way is through the rows with a > 5, from the smallest a on. It tests each for b == 2,
// and wins if ten of the first rows pass. If b == 2 is rare, the index of b wins.

#pragma once

#include "db/sql/where.h"

namespace vor::db::sql {

class order_walk {
public:
    order_walk(const tab& table, all_of& conditions, const top_n& top);

    // Finds the top rows, and perhaps others. Returns whether these are all that fulfil the
    // conditions. They come in the order that the conditions alone give them or, if the only one is
    // on the column of the order, perhaps by id.
    bool find(id_list& out);

private:
    bool find_all(id_list& out, u64 most = condition::everything);  // returns got_all

    // These return whether they have found the top rows.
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
    disk::row_stretch stretch;              // all rows that fulfil the conditions lie in it
    bool got_all = true;                    // the last result has all rows that fulfil them
};

}  // namespace vor::db::sql
