// Selections of an index whose entries lie in a tree.

#pragma once

#include <algorithm>

#include "adt/order.h"
#include "db/disk/index.h"
#include "disk_adt/tree_cursor.h"

namespace vor::db::disk {

template <class T>
class idx_reads : public index<T> {
public:
    using typename index<T>::entries_t;

    void entries(const bounds<T>& within, u64 limit, bool from_end, entries_t& out) const override {
        using adt::key_less;
        const auto from_lo = [&](const T& v) {
            if (!within.lo) return true;
            return within.above_lo ? key_less(*within.lo, v) : !key_less(v, *within.lo);
        };
        const auto to_hi = [&](const T& v) {
            if (!within.hi) return true;
            return within.below_hi ? key_less(v, *within.hi) : !key_less(*within.hi, v);
        };

        // A local result: out stays as it is when an allocation throws.
        entries_t found;
        field_sv<T> e;
        using order = disk_adt::tree_cursor::order;
        disk_adt::tree_cursor at(tree(), from_end ? order::descending : order::ascending);
        at.seek([&](const void* entry) {
            disk_adt::get_entry(entry, e);
            return from_end ? to_hi(e.value) : from_lo(e.value);
        });
        while (found.size < limit && at.entry()) {
            disk_adt::get_entry(at.entry(), e);
            if (!(from_end ? from_lo(e.value) : to_hi(e.value))) break;
            found.push_back(e);
            if (found.size < limit) at.next();
        }
        if (from_end) std::reverse(found.begin(), found.end());
        out.swap(found);
    }

protected:
    virtual const disk_adt::tree_core& tree() const = 0;
};

}  // namespace vor::db::disk
