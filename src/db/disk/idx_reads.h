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
    using typename index<T>::ids_t;

    void entries(const bounds<T>& within, u64 limit, bool from_end, entries_t& out) const override {
        collect(within, limit, from_end, out);
    }
    void entries(const bounds<T>& within, u64 limit, bool from_end, ids_t& out) const override {
        collect(within, limit, from_end, out);
    }

private:
    template <class out_t>
    void collect(const bounds<T>& within, u64 limit, bool from_end, out_t& out) const {
        using adt::key_less;
        using stored = disk_adt::stored_entry<T>;
        using order = disk_adt::tree_cursor::order;
        const auto from_lo = [&](const u8* entry) {
            if (!within.lo) return true;
            const stored e(entry);
            if (within.above_lo || (within.rows.first && e.row_id < within.rows.first))
                return key_less(*within.lo, e.value);
            return !key_less(e.value, *within.lo);
        };
        const auto to_hi = [&](const u8* entry) {
            if (!within.hi) return true;
            const stored e(entry);
            if (within.below_hi || e.row_id > within.rows.last)
                return key_less(e.value, *within.hi);
            return !key_less(*within.hi, e.value);
        };

        // A local result: out stays as it is when an allocation throws.
        out_t found;
        disk_adt::tree_cursor at(*this->tree(), from_end ? order::descending : order::ascending);
        at.seek([&](const u8* entry) { return from_end ? to_hi(entry) : from_lo(entry); });
        while (found.size < limit && at.entry()) {
            if (!(from_end ? from_lo(at.entry()) : to_hi(at.entry()))) break;
            append(found, at.entry());
            if (found.size < limit) at.next();
        }
        if (from_end) std::reverse(found.begin(), found.end());
        out.swap(found);
        this->tree()->store().ease();
    }

    static void append(entries_t& found, const u8* entry) {
        found.resize(found.size + 1);
        disk_adt::get_entry(entry, found[found.size - 1]);
    }
    static void append(ids_t& found, const u8* entry) {
        found.push_back(disk_adt::get_field<u64>(entry, 0));
    }
};

}  // namespace vor::db::disk
