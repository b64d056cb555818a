#include "db/disk/row_order.h"

#include <algorithm>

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
        std::sort(rows.begin(), rows.end(), [](const row_pick& a, const row_pick& b) {
            return a.id < b.id || (a.id == b.id && a.at > b.at);
        });
    }
    return rows;
}

}  // namespace vor::db::disk
