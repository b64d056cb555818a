// Writes a column, with a change of many rows applied, into new files beside the old ones. Both
// trees are read once, in their own order, and unchanged entries are copied directly.

#pragma once

#include <algorithm>

#include "db/disk/field.h"
#include "db/disk/row_change.h"
#include "db/disk/tab_tables.h"
#include "disk_adt/bulk_build.h"
#include "disk_adt/damage_watch.h"

namespace vor::db::disk {

template <class T>
class changed_field {
public:
    changed_field(field<T>& old, const adt::string::xstring& column, const row_change& change)
        : old(old),
          column(column),
          change(change),
          rows_left(old.size() - (change.values ? 0 : change.rows->size())),
          fresh(util::external_sort_count, column),
          slots(column, old) {}

    // Also false if a unique column refuses a value or a tree is damaged, and for new values in a
    // direct-mapped index.
    bool write() {
        if (change.values && !old.by_value().tree()) return false;
        const disk_adt::damage_watch damage;
        return write_rows() && write_index() && !damage.met();
    }

private:
    using entry = mem::idx_rsv<T>;

    static bool each(const disk_adt::tree_core& tree, auto take) {
        const disk_adt::whole_walk once(tree.store());
        return disk_adt::each_entry<entry>(tree, take);
    }

    bool write_rows() {
        disk_adt::balanced_writer to(column + ".dt.new", column + ".us.new", rows_left,
                                     disk_adt::layout_of<entry>(true));
        const row_pick* pick = change.values ? change.order->begin() : nullptr;
        const auto take = [&](entry& e) {
            if (change.rows->has(e.row_id)) {
                if (!change.values) return true;
                if (pick->id != e.row_id || !value_at(*change.values, pick++->at, e.value) ||
                    !fresh.add(e))
                    return false;
            }
            return to.put(e) && (old.by_value().tree() || slots.add(e));
        };
        return each(old.by_id(), take) && to.finish();
    }

    bool write_index() {
        const disk_adt::tree_core* const tree = old.by_value().tree();
        if (!tree) return slots.build();

        disk_adt::balanced_writer to(column + ".ix.new", column + ".iu.new", rows_left,
                                     disk_adt::layout_of<entry>(false));
        const bool unique = !old.allow_repeat;
        u64 left = fresh.count();
        entry next;
        if (left && !fresh.next(next)) return false;
        // Also false if two rows get the same unique value.
        const auto put_next = [&] {
            const entry last = next;
            if (!to.put(last)) return false;
            if (--left == 0) return true;
            return fresh.next(next) && !(unique && same_value(last, next));
        };
        const auto take = [&](const entry& e) {
            while (left && (unique ? adt::key_less(next.value, e.value) : adt::key_less(next, e)))
                if (!put_next()) return false;
            const bool stays = !change.rows->has(e.row_id);
            if (unique && left && same_value(next, e) && (stays || !is_free_for(next, e)))
                return false;
            return !stays || to.put(e);
        };
        if (!each(*tree, take)) return false;
        while (left)
            if (!put_next()) return false;
        return to.finish();
    }

    static bool same_value(const entry& a, const entry& b) {
        return adt::order<T>::cmp(a.value, b.value) == 0;
    }

    // Rows change one after the other: whether the row that had a unique value has lost it before
    // the next one gets it.
    bool is_free_for(const entry& next, const entry& before) const {
        return next.row_id == before.row_id || place_of(before.row_id) < place_of(next.row_id);
    }
    u64 place_of(u64 row_id) const {
        const auto less = [](const row_pick& pick, u64 id) { return pick.id < id; };
        return std::lower_bound(change.order->begin(), change.order->end(), row_id, less)->at;
    }

    field<T>& old;
    const adt::string::xstring& column;
    const row_change& change;
    const u64 rows_left;
    typename index<T>::sorter fresh;  // the new entries
    idx_builder<T> slots;             // for an index that is no tree
};

}  // namespace vor::db::disk
