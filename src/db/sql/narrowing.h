// What follows a select narrows what its where looks for.
//
//   select * from ticket join (select clid, company from client on client == clid)
//       inner on company == "Koch" && contain(subject, "pump")
//
// Only tickets stay whose client is called Koch. The index of company finds that client, and the
// index of client its tickets, where the steps would look at all. So each step tells which rows it
// leaves at most (steps.h), and that becomes one more condition of the where. It may leave too many
// rows, since the steps run afterwards as ever, but never too few.

#pragma once

#include <memory>
#include <vector>

#include "db/sql/race.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

class narrowing {
public:
    // Rows of another table: a row without a partner among them doesn't stay.
    struct partners {
        explicit partners(const tab& table, const result_columns::join_keys& keys = {})
            : table(table), keys(keys), known(std::make_unique<all_of>(table)) {}

        // One more condition on them: a where, or a part of one. False when it can't be read ahead.
        bool add(disk::db& database, const node& condition);

        const tab& table;
        result_columns::join_keys keys;
        std::unique_ptr<all_of> known;
    };

    // shown: what the select shows of the table.
    narrowing(disk::db& database, const tab& table, const result_columns& shown)
        : columns(shown),
          database(database),
          table(table),
          known(std::make_unique<all_of>(table)) {}

    // ---- What a step tells

    // Only rows for which an expression is true. It never fails.
    void only_where(const node& expr);
    // Only rows with a partner among those.
    void only_with(partners&& those);

    result_columns columns;        // in front of the next step
    std::vector<partners> joined;  // whose columns have come: later steps may tell more of them

    // What all of them have told; null: nothing.
    std::unique_ptr<all_of> take();

private:
    // source: as in result_columns::column
    bool add(const node& expr, u64 source, all_of& to) const;
    bool add_any(const node& parts, u64 source, all_of& to) const;
    bool add_comparison(const node& comparison, u64 source, all_of& to) const;
    bool add_beginning(const node& arguments, u64 source, all_of& to) const;
    bool add(const result_columns::column& column, const disk::bounds<val>& wanted,
             all_of& to) const;
    const result_columns::column* column_in(const node& part, u64 source) const;

    disk::db& database;
    const tab& table;
    std::unique_ptr<all_of> known;  // of its rows
};

// Null when the steps tell nothing.
std::unique_ptr<all_of> narrowed_by(const step_list& steps, const tab& table,
                                    const result_columns& columns);

}  // namespace vor::db::sql
