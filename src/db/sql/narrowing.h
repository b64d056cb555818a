// What follows a select narrows what its where looks for.
//
//   select * from ticket join (select clid, company from client on client == clid)
//       inner on company == "Koch" && contain(subject, "pump")
//
// Only tickets stay whose client is called Koch. The index of company finds that client, and the
// index of client its tickets, where the steps would look at all. So what these compare with
// constants is told to the where as one more condition. It may leave too many rows, since they run
// afterwards as ever, but never too few.

#pragma once

#include "db/sql/race.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"

namespace vor::db::sql {

// Null when they tell nothing. Nor do those behind a step that may be refused at a row, or say
// something about it: that must not get lost. columns: what the select shows of the table.
std::unique_ptr<all_of> narrowed_by(const step_list& steps, const tab& table,
                                    const result_columns& columns);

}  // namespace vor::db::sql
