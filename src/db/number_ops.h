// Operators on columns of numbers of one type each. Most of what a statement computes with is that,
// and it takes a tenth of the time that it takes to ask every value what it is.

#pragma once

#include "db/dataset.h"

namespace vor::db::disk {

// a = a op b, as dataset::col::eval does it: the same values of the same types. b has one row, or
// as many as a. False, with a as it was, when the columns or the operator are of another kind.
bool eval_numbers(col_op op, dataset::col& a, const dataset::col& b);

}  // namespace vor::db::disk
