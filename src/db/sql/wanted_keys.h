// "join (select * from u on cust == uid)": of u nobody needs more than the first row that has each
// of the keys in cust. Where these are few, the index of uid finds them.

#pragma once

#include "db/sql/condition.h"

namespace vor::db::sql {

class wanted_keys {
public:
    // The values of a set's column. The set outlives this. before: how many keys were sought
    // already for the same join.
    wanted_keys(const disk::dataset& set, u64 column, u64 before = 0)
        : set(set), column(column), count(before + set.rows()) {}

    // Whether the index of a table's column finds their rows, and sooner than a look at all rows.
    bool suit(const tab& table, const xstring& name) const;

    // Rows of the table that have one of them: the first one of each, or a condition for all.
    void find_first(const tab& table, const xstring& name, id_list& out) const;
    value_list all(const tab& table, const xstring& name) const;

private:
    adt::vector<val> values_for(const tab& table, const xstring& name) const;

    const disk::dataset& set;
    const u64 column;
    const u64 count;
};

}  // namespace vor::db::sql
