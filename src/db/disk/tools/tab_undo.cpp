// Takes finished changes of rows back. Statements don't need this: they drop their commit unit.

#include "db/disk/commit_unit.h"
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
    if (before.rows() && before.cols()) saved = std::move(before);
    return true;
}

bool tab::undo_update(const dataset& saved) {
    return write_back(saved, &tab_fd::update);
}

bool tab::undo_del(const dataset& saved) {
    return write_back(saved, &tab_fd::reinsert);
}

// Last row first: a row that was saved twice ends with what it held at the beginning.
bool tab::write_back(const dataset& saved, put_cell put) {
    row_target to;
    if (!is_open() || !columns_at(saved.names, to)) return false;
    commit_unit unit(owner);
    unit.join(to);
    for (u64 c = 0; c < to.size; ++c) {
        for (u64 r = saved.rows(); r--;) {
            const dataset::row& row = saved.row_at(r);
            (to[c]->*put)(row.id, row.values[c]);
        }
    }
    return unit.commit();
}

}  // namespace vor::db::disk
