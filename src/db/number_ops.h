// Fast operators for columns that each hold numbers of a single type, as most operands do. They
// take a tenth of the time of dispatching on the type of every value.

#pragma once

#include "db/dataset.h"

namespace vor::db::disk {

// a = a op b, with the same values and types as from dataset::col::eval. b must have one row, or as
// many as a. False, with a unchanged, for columns or operators that aren't handled here.
bool eval_numbers(col_op op, dataset::col& a, const dataset::col& b);

}  // namespace vor::db::disk
