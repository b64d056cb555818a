// Undoes finished changes of rows. Statements don't need this: they drop their commit unit.

#include "db/disk/commit_unit.h"
#include "db/disk/row_order.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"

namespace vor::db::disk {

bool tab::undo_insert(u64 n) {
    if (columns.count == 0) return true;
    if (!is_open()) return false;
    const u64 there = rows();
    const u64 taken = n < there ? n : there;
    commit_unit unit(owner);
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        unit.join(column);
        for (u64 i = 0; i < taken; ++i) column.undo_insert();
    }
    return unit.commit() && taken == n;
}

bool tab::update_for_trans(const name_list& names, const adt::vector<dataset::col>& values,
                           const id_list& ids, dataset& saved) {
    dataset before;
    if (ids.size && !select_from_id(names, ids, before)) return false;
    before.names = names;
    if (!update(names, values, ids)) return false;
    // A row that is named twice had, before its second change, the value of the first.
    const row_order rows = in_order(ids);
    for (u64 i = 1; i < rows.size; ++i) {
        if (rows[i].id != rows[i - 1].id) continue;
        for (u64 c = 0; c < names.size; ++c)
            before.at(rows[i - 1].at, c) = values[c].val_at(rows[i].at);
    }
    if (before.rows() && before.cols()) saved = std::move(before);
    return true;
}

bool tab::undo_update(const dataset& saved) {
    row_target to;
    return is_open() && columns_at(saved.names, to) && write_back(saved, to, &tab_fd::update);
}

bool tab::undo_del(const dataset& saved) {
    row_target to;
    return saved.rows() == 0 ||
           (resolve(saved.names, to) && write_back(saved, to, &tab_fd::reinsert));
}

// Last row first, so that a row that was saved twice gets back its original value.
bool tab::write_back(const dataset& saved, const row_target& to, put_cell put) {
    commit_unit unit(owner);
    unit.join(to);
    for (u64 c = 0; c < to.size; ++c) {
        for (u64 r = saved.rows(); r--;) {
            const dataset::row& row = saved.row_at(r);
            if (!(to[c]->*put)(row.id, row.values[c])) return false;
        }
    }
    return unit.commit();
}

}  // namespace vor::db::disk
