// How a column was declared. Its catalogue slot holds exactly these fields (catalogue.h has the
// bytes).

#pragma once

#include "adt/types.h"

namespace vor::db::disk {

struct fd_opt {
    bool allow_repeat = false;  // values may repeat; otherwise the column is unique
    bool allow_inc = false;     // kept for readers of the catalogue, without effect
    bool allow_null = false;    // kept as well: NULL never enters a column

    // Integer columns only. The first two ask for a direct-mapped index over [min, max).
    bool range_full = false;
    bool range_ate_f = false;
    bool dis_ate_u = false;
    bool dis_ate_r = false;
    u64 min = 0;  // the bound's own bytes in the low end, the rest zero
    u64 max = 1;
};

}  // namespace vor::db::disk
