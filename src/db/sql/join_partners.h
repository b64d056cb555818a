// "join (select * from u on cust == uid)": joins each row with the first row of the other select
// that has its key.
//
// If few rows need partners, the index of uid finds them, and the other select reads only these.
// Otherwise it runs as written, once for all rows to come.

#pragma once

#include <optional>

#include "db/partner_search.h"
#include "db/sql/result_columns.h"

namespace vor::db::sql {

// Whether keys of these types can't be refused: a text compared with dates or times may not be one.
inline bool always_compare(disk::val_info a, disk::val_info b) {
    return !(a.is_string() && b.is_temporal()) && !(a.is_temporal() && b.is_string());
}

class join_partners {
public:
    join_partners(disk::db& database, const node& clause, const row_scope* outer);

    // Extends each row by its partner. Drops rows without one.
    bool join(dataset& out);

    const node& select;  // in ( )
    const node& mine;    // the names of the keys
    const node& theirs;

private:
    bool has_partners_of(const dataset& rows) const;
    bool find(const dataset& rows);
    result_columns::column index_for(const disk::val_info& key) const;

    disk::db& database;
    const row_scope* const outer;
    u64 sought = 0;  // searches so far, one per key, and other work that took as long
    dataset partners;
    bool are_all = false;  // partners holds the whole result of the select
    std::optional<disk::partner_search> among;
};

}  // namespace vor::db::sql
