// "join (select * from u on cust == uid)": each row meets the first one of the other select that
// has its key.
//
// Where few rows look for partners, the index of uid finds them, and the other select looks at
// these alone; else it runs as it stands, once for all rows that will come.

#pragma once

#include <optional>

#include "db/partner_search.h"
#include "db/sql/result_columns.h"

namespace vor::db::sql {

// Whether keys of these types can't be refused: a text beside dates or times may be none.
inline bool always_compare(disk::val_info a, disk::val_info b) {
    return !(a.is_string() && b.is_temporal()) && !(a.is_temporal() && b.is_string());
}

class join_partners {
public:
    join_partners(disk::db& database, const node& clause, const row_scope* outer);

    // Extends the rows by their partners. Those without one go.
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
    u64 sought = 0;  // keys that partners were sought for, and what else took as long
    dataset partners;
    bool are_all = false;  // they are for all rows: the select has run
    std::optional<disk::partner_search> among;
};

}  // namespace vor::db::sql
