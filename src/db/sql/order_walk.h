// Where only the first rows of an order are wanted, a walk in that order races with the conditions.
// It wins when enough of the rows on its way fulfil them.

#pragma once

#include "db/sql/evaluators.h"
#include "db/sql/race.h"

namespace vor::db::sql {

class order_walk {
public:
    order_walk(const tab& table, all_of& conditions, const first_wanted& first);

    // Among these rows are the first ones wanted. They come as the conditions alone give them.
    void find(id_list& out);

private:
    bool race(id_list& out);
    bool look_at(u64 most, id_list& out);
    bool look_at_first(u64 most, id_list& out);
    bool add_equal(u64 most, id_list& out);
    bool keep(id_list& ids);

    const tab& table;
    all_of& conditions;
    const first_wanted& first;
    const value_range* const own;  // the range among the conditions that the walk goes through
    const value_range way;
    const bool is_free;      // every row on the way fulfils the conditions
    disk::row_stretch rows;  // the others don't fulfil them
};

}  // namespace vor::db::sql
