// "join (select * from u on cust == uid)": each row meets the first one of the other select that
// has its key.
//
// Where few rows look for partners, the index of uid finds them; else the other select runs as it
// stands. When a join stands right behind the first part of a select and has a "first 10" behind
// it, partners are sought early: they tell which rows will be shown.

#pragma once

#include <optional>

#include "db/partner_search.h"
#include "db/sql/expr.h"
#include "db/sql/first_passing.h"

namespace vor::db::sql {

class join_partners final : row_test {
public:
    join_partners(disk::db& database, const node& select, const row_scope* outer);

    // Carries out a join.
    bool join(const node& clause, dataset& out);

    // Whether a join may tell which rows of the first part will be shown.
    bool may_decide() const { return first != nullptr; }
    // How it does that, where the first part shows these columns of the table. Null when its key
    // isn't among them. Holds as long as this.
    row_test* test(const disk::tab& table, const disk::name_list& shown);

private:
    bool pass(dataset& keys) override;
    bool can_fail() const override { return mine.is_string() && theirs.is_temporal(); }

    disk::db& database;
    const row_scope* const outer;
    const node* first = nullptr;  // the join that may decide
    disk::val_info mine, theirs;  // types of its keys
    u64 sought = 0;               // keys that its partners were sought for

    std::optional<dataset> all;  // the rows of its select, once that has run
    std::optional<disk::partner_search> among_all;
};

}  // namespace vor::db::sql
