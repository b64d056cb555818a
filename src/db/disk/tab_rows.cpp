// Inserting, updating and deleting rows. Columns are changed one after the
// other: each one's trees stay in the processor's cache while its cells are done.

#include <algorithm>

#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/disk/tab_tables.h"

namespace vor::db::disk {

namespace {

// The value as its column takes it: itself, or converted into room. Null when it doesn't fit.
const val* as_column(const val& v, val_info type, val& room) {
    if (v.info() == type) return &v;
    return val_to_column(v, type, room) == fit::taken ? &room : nullptr;
}

bool insert_cell(tab_fd& column, const val& v) {
    val room;
    const val* cell = as_column(v, column.vi, room);
    return cell && tab_tables::ins_fd_fn_t[column.type](column, *cell);
}

bool update_cell(tab_fd& column, u64 id, const val& v) {
    val room;
    const val* cell = as_column(v, column.vi, room);
    return cell && tab_tables::ubid_fd_fn_t[column.type](column, id, *cell);
}

void take_back(tab_fd& column) {
    tab_tables::uins_fd_fn_t[column.type](column);
}

}  // namespace

bool tab::resolve(const name_list& names, row_target& out) const {
    out.resize(0);
    row_target found;
    if (!is_open() || names.size != columns.count || !columns_at(names, found)) return false;
    for (tab_fd*& column : found)
        if (std::find(found.begin(), &column, column) != &column) return false;
    out = std::move(found);
    return true;
}

u64 tab::insert_rows(const row_target& to, const adt::vector<val>& values) {
    if (to.size == 0) return 0;
    commit_unit unit(owner);
    unit.join(to);
    u64 rows = values.size / to.size;
    for (u64 c = 0; c < to.size; ++c) {
        u64 done = 0;
        while (done < rows && insert_cell(*to[c], values[done * to.size + c])) ++done;
        // The columns before this one have taken the rows that it hasn't.
        for (u64 before = 0; before < c; ++before) {
            for (u64 row = done; row < rows; ++row) take_back(*to[before]);
        }
        rows = done;
    }
    return unit.commit() ? rows : 0;
}

bool tab::insert_into(const name_list& names, const adt::vector<val>& values) {
    row_target to;
    if (!resolve(names, to) || values.size != to.size) return false;
    return to.size == 0 || insert_rows(to, values) == 1;
}

// In the order of the rows, whatever the order of the ids: neighbours lie together in the trees.
u64 tab::del(const id_list& picked) {
    if (!is_open()) return 0;
    id_list ids = picked;
    std::sort(ids.begin(), ids.end());
    commit_unit unit(owner);
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        unit.join(column);
        for (const u64 id : ids) tab_tables::dbid_fd_fn_t[column.type](column, id);
    }
    return unit.commit() ? ids.size : 0;
}

bool tab::update(const name_list& names, const adt::vector<dataset::col>& values,
                 const id_list& ids) {
    if (ids.size == 0) return true;
    row_target to;
    if (!is_open() || names.size != values.size || !columns_at(names, to)) return false;
    commit_unit unit(owner);
    unit.join(to);
    for (u64 c = 0; c < to.size; ++c) {
        for (u64 r = 0; r < ids.size; ++r)
            if (!update_cell(*to[c], ids[r], values[c].val_at(r))) return false;
    }
    return unit.commit();
}

}  // namespace vor::db::disk
