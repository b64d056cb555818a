// "join (select * from u on cust == uid)": of u nobody needs more than the rows that have one of
// the keys in cust. Where these are few, the index of uid finds them.

#pragma once

#include "db/disk/tab.h"

namespace vor::db::sql {

class wanted_keys {
public:
    // The values of a set's column.
    wanted_keys(const disk::dataset& set, u64 column) : set(set), column(column) {}

    // Whether the index of a table's column finds their rows, and they are few.
    bool suit(const disk::tab& table, const disk::xstring& name) const;

    // The first row that has each of them.
    void find(const disk::tab& table, const disk::xstring& name, disk::id_list& out) const;

    // Leaves all rows that have one of them, in the order they had.
    void keep(const disk::tab& table, const disk::xstring& name, disk::id_list& ids) const;

    // Whether a search for each of so many is faster than a look at all rows.
    static bool are_few(u64 keys, const disk::tab& table) { return keys * 32 <= table.rows(); }

private:
    void each(const disk::tab& table, const disk::xstring& name, auto use) const;

    const disk::dataset& set;
    const u64 column;
};

}  // namespace vor::db::sql
