// Says why a text is not a statement: where it fails, what is there and what was expected.

#pragma once

#include "adt/xstring.h"

namespace vor::db::sql {

// What follows the position in a message:
//
//   , at "=": equality is ==
//   , at "values": expected '('
//
// at: the farthest position reached by parsing the text, which must be this thread's last parse.
adt::string::xstring explain_syntax(const adt::string::xstring_view& text, const char* at);

}  // namespace vor::db::sql
