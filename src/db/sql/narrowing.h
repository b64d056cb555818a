// The steps after a select narrow what its where looks for.
//
//   select * from ticket join (select clid, company from client on client == clid)
//       inner on company == "Koch" && contain(subject, "pump")
//
// Only tickets of the client called Koch remain. The index of company finds that client, and the
// index of client its tickets; the steps would look at all tickets. So each step tells which rows
// it can keep (steps.h), and the where searches only these candidates. There may be too many, since
// the steps still run afterwards, but never too few.

#pragma once

#include <memory>
#include <vector>

#include "db/sql/race.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

class narrowing {
public:
    // Rows of another table that fulfil conditions: clients with company == "Koch". Rows without a
    // partner among them are dropped.
    struct partners {
        explicit partners(const tab& table, const result_columns::join_keys& keys = {})
            : table(table), keys(keys), conditions(std::make_unique<all_of>(table)) {}

        // Adds a condition: a where, or a part of one. Returns false when it can't be read ahead.
        bool add(disk::db& database, const node& condition);

        const tab& table;
        result_columns::join_keys keys;
        std::unique_ptr<all_of> conditions;
    };

    // shown: what the select shows of the table.
    narrowing(disk::db& database, const tab& table, const result_columns& shown)
        : columns(shown),
          database(database),
          table(table),
          conditions(std::make_unique<all_of>(table)) {}

    // ---- What a step tells

    // Only rows for which expr is true remain. It must be one that can't be refused.
    void only_where(const node& expr);
    // Only rows with a partner among those remain.
    void only_with_partner(partners&& those);

    result_columns columns;        // before the next step
    std::vector<partners> joined;  // one for each join so far: later steps add their conditions

    // The conditions that follow from all steps; null if there are none.
    std::unique_ptr<all_of> take();

private:
    // Adds the conditions that an expression implies for the rows of one table. source: as in
    // result_columns::column. Returns false, without a change, when there are none.
    bool add(const node& expr, u64 source, all_of& to) const;
    bool add_any(const node& parts, u64 source, all_of& to) const;
    bool add_comparison(const node& comparison, u64 source, all_of& to) const;
    bool add_beginning(const node& arguments, u64 source, all_of& to) const;
    bool add(const result_columns::column& column, const disk::bounds<val>& wanted,
             all_of& to) const;
    const result_columns::column* column_in(const node& part, u64 source) const;

    disk::db& database;
    const tab& table;
    std::unique_ptr<all_of> conditions;  // on its rows
};

// Conditions that hold for all rows of the table that the steps can keep; null if there are none.
std::unique_ptr<all_of> candidates_for(const step_list& steps, const tab& table,
                                       const result_columns& columns);

}  // namespace vor::db::sql
