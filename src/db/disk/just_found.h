// The rows that an index has found last for one value. Their cells hold that value, so who shows
// them needs no file. "select * from orders where id == 5" reads a column less this way.

#pragma once

#include <algorithm>

#include "adt/order.h"
#include "adt/vector.h"
#include "db/disk/op_type.h"
#include "db/disk/row_order.h"
#include "db/types.h"

namespace vor::db::disk {

// version: of the column's file (node_store::version). What was found in another one doesn't count.
template <class T>
class just_found {
public:
    void keep(const bounds<T>& within, const adt::vector<u64>& found, u64 version) {
        // Floats that are equal may look different.
        if (column_type<T>::info.is_float() || !found.size || found.size > most || !within.lo ||
            !within.hi || adt::key_less(*within.lo, *within.hi))
            return;
        ids.resize(0);
        for (const u64 id : found) ids.push_back(id);
        std::sort(ids.begin(), ids.end());
        value = *within.lo;
        at = version;
    }

    // Null unless it is the value of all these rows.
    const T* value_of(const row_order& rows, u64 version) const {
        if (!version || version != at || rows.size > ids.size) return nullptr;
        const u64* id = ids.begin();
        for (const row_pick& row : rows) {
            while (id != ids.end() && *id < row.id) ++id;
            if (id == ids.end() || *id != row.id) return nullptr;
        }
        return &value;
    }

private:
    static constexpr u64 most = 64;

    adt::vector<u64> ids;
    T value{};
    u64 at = 0;
};

}  // namespace vor::db::disk
