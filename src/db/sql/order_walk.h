// Where only the first rows of an order are wanted, a walk in that order races with the conditions.
// It wins when enough of the rows on its way fulfil them.
//
//   where a > 5 && b == 2 order by a asc first 10
//
// The way of this walk is a > 5, from the smallest a on, and it tests the rows there for b == 2.

#pragma once

#include "db/sql/where.h"

namespace vor::db::sql {

class order_walk {
public:
    order_walk(const tab& table, all_of& conditions, first_wanted& first);

    // Among these rows are the first ones wanted. They come as the conditions alone give them; when
    // the only one is about the column of the order, perhaps by their ids.
    void find(id_list& out);

private:
    bool find_all(id_list& out, u64 most = condition::everything);
    bool race(id_list& out);
    bool walk_far(id_list& out);
    bool walk(u64 most, id_list& out);
    bool look_at(u64 most, id_list& out);
    bool look_at_first(u64 most, id_list& out);
    bool add_equal(u64 most, id_list& out);
    void find_before(const val& v, u64 most, id_list& out) const;
    bool keeps_enough(id_list& ids);

    const tab& table;
    all_of& conditions;
    first_wanted& first;
    const value_range* const order;      // that of the rows that fulfil the conditions
    const value_range* const fulfilled;  // a > 5, by all rows on the way; or null
    const value_range way;               // the same, or all values of the column
    const bool tests_rows;               // there are other conditions: b == 2
    disk::row_stretch stretch;           // holds all rows that fulfil the conditions
};

}  // namespace vor::db::sql
