// Lookup of built-in SQL functions by name (db/fn_list.h lists them).

#pragma once

#include "adt/types.h"

namespace vor::db {

// End of the longest function name that the text begins with ("log10" rather than "log"), whatever
// follows it; null when the text begins with none.
const char* match_fn_name(const char* at, const char* end);

}  // namespace vor::db
