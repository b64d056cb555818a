// What is wrong with a text that is no statement: where, what stands there and what could.

#pragma once

#include "adt/xstring.h"

namespace vor::db::sql {

// What follows the position in a message:
//
//   , at "=": equality is ==
//   , at "values": expected '('
//
// at: the farthest place that a parse of the text came to, the last one of this thread.
adt::string::xstring explain_syntax(const adt::string::xstring_view& text, const char* at);

}  // namespace vor::db::sql
