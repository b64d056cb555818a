// Selects rows by their places in a column: the first ten, the last one.

#pragma once

#include "adt/vector.h"
#include "db/disk/op_type.h"
#include "disk_adt/tree_core.h"

namespace vor::db::disk {

// The ids that a code of op_type.h selects by position. False, with out untouched, if there are
// none; only first_k and last_k return true on an empty column.
bool select_at(const disk_adt::tree_core& rows, op_type op, u64 a, u64 b, adt::vector<u64>& out);

}  // namespace vor::db::disk
