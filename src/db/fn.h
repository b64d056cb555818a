// Lookup of built-in SQL functions by name (db/fn_list.h lists them).

#pragma once

#include "adt/types.h"
#include "db/dataset.h"

namespace vor::db {

// End of the longest function name that the text begins with ("log10" rather than "log"), whatever
// follows it; null when the text begins with none.
const char* match_fn_name(const char* at, const char* end);

// The function of that name. Null when there is none, and for those that the engine evaluates.
using fn_evaluator = bool (*)(disk::dataset::col& out, const adt::vector<disk::dataset::col>& args);
fn_evaluator find_fn(const adt::string::xstring_view& name);

}  // namespace vor::db
