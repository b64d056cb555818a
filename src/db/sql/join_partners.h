// "join (select ... on a == b)": each row meets the first one of the other select that has its key.
//
// When a join stands right behind the first part of a select and has a "first 10" behind it, the
// other rows are read early: they tell which rows will be shown, and only those are read whole.

#pragma once

#include "db/disk/tab.h"
#include "db/sql/expr.h"
#include "db/sql/tree.h"

namespace vor::db::sql {

class join_partners {
public:
    join_partners() = default;  // for a select without joins
    explicit join_partners(const node& select);

    // Whether they tell which rows will be shown.
    bool decide() const { return count != 0; }

    // Leaves these, where they tell. shown: the table's columns that the first part shows.
    bool keep_first(disk::db& database, const disk::tab& table, const disk::name_list& shown,
                    disk::id_list& ids, const row_scope* outer);

    // Carries out a join.
    bool join(disk::db& database, const node& clause, dataset& out, const row_scope* outer);

private:
    // The rows of the other select. With a set its partners are enough.
    bool read(disk::db& database, const node& clause, const row_scope* outer, const dataset* set);

    bool keep_first_of(disk::id_list& ids, const disk::tab& table, const disk::name_list& key,
                       disk::val_info type) const;

    const node* first = nullptr;  // the join that decides
    u64 count = 0;
    const node* read_for = nullptr;
    dataset rows;
    bool complete = true;  // these are all
};

}  // namespace vor::db::sql
