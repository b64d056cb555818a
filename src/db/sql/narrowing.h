// What follows a select narrows what its where looks for.
//
//   select * from ticket join (select clid, company from client on client == clid)
//       inner on company == "Koch" && contain(subject, "pump")
//
// Only tickets stay whose client is called Koch. The index of company finds that client, and the
// index of client its tickets, where the steps would look at all. So each step tells which rows it
// can leave (steps.h), and only among these candidates the where looks for its rows. They may be
// too many, since the steps run afterwards as ever, but never too few.

#pragma once

#include <memory>
#include <vector>

#include "db/sql/race.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

class narrowing {
public:
    // Rows of another table that fulfil conditions: clients with company == "Koch". A row without a
    // partner among them doesn't stay.
    struct partners {
        explicit partners(const tab& table, const result_columns::join_keys& keys = {})
            : table(table), keys(keys), conditions(std::make_unique<all_of>(table)) {}

        // One more condition: a where, or a part of one. False when it can't be read ahead.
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

    // Only rows for which an expression is true stay. It can't be refused.
    void only_where(const node& expr);
    // Only rows with a partner among those stay.
    void only_with_partner(partners&& those);

    result_columns columns;        // in front of the next step
    std::vector<partners> joined;  // one for each join so far: later steps add their conditions

    // What all of them have told; null: nothing.
    std::unique_ptr<all_of> take();

private:
    // Adds what an expression tells of the rows of one table. source: as in result_columns::column.
    // False, without a change, when it is nothing.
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

// The rows that the steps can leave, by conditions on their table. Null when they tell nothing.
std::unique_ptr<all_of> candidates_for(const step_list& steps, const tab& table,
                                       const result_columns& columns);

}  // namespace vor::db::sql
