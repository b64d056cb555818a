#include "db/disk/row_order.h"

#include <algorithm>

#include "algorithm/sort_by.h"

namespace vor::db::disk {

row_order in_order(const adt::vector<u64>& ids) {
    row_order rows;
    rows.reserve_raw(ids.size);
    rows.resize(ids.size);
    bool ascending = true;
    u64 last = 0;
    row_pick* to = rows.begin();
    for (const u64 id : ids) {
        *to = {id, static_cast<u64>(to - rows.data)};
        ascending &= last < id;
        last = id;
        ++to;
    }
    if (!ascending) {
        std::reverse(rows.begin(), rows.end());
        row_order scratch;
        scratch.reserve_raw(rows.size);
        algorithm::sort_by([](const row_pick& row) { return row.id; }, rows.data, rows.size,
                           scratch.data);
    }
    return rows;
}

}  // namespace vor::db::disk
