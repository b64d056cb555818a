#include "db/disk/row_order.h"

#include <algorithm>

namespace vor::db::disk {

row_order in_order(const adt::vector<u64>& ids) {
    row_order rows;
    rows.reserve_exact(ids.size);
    rows.resize(ids.size);
    bool ascending = true;
    for (u64 i = 0; i < ids.size; ++i) {
        rows[i] = {ids[i], i};
        ascending = ascending && (i == 0 || ids[i - 1] < ids[i]);
    }
    if (!ascending) {
        std::sort(rows.begin(), rows.end(), [](const row_pick& a, const row_pick& b) {
            return a.id < b.id || (a.id == b.id && a.at > b.at);
        });
    }
    return rows;
}

}  // namespace vor::db::disk
