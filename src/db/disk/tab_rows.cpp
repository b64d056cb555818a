// Inserting, updating and deleting rows. Columns are changed one after the
// other: each one's trees stay in the processor's cache while its cells are done.

#include <algorithm>

#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/disk/tab_tables.h"

namespace vor::db::disk {

namespace {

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

// By ascending ids; of a row that is named twice, the last place.
row_order in_order(const id_list& ids) {
    row_order rows;
    rows.reserve_exact(ids.size);
    for (u64 i = ids.size; i--;) rows.push_back({ids[i], i});
    const auto less = [](const row_pick& a, const row_pick& b) {
        return a.id < b.id || (a.id == b.id && a.at > b.at);
    };
    std::sort(rows.begin(), rows.end(), less);
    const auto same = [](const row_pick& a, const row_pick& b) { return a.id == b.id; };
    rows.size = static_cast<u64>(std::unique(rows.begin(), rows.end(), same) - rows.begin());
    return rows;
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

u64 tab::del(const id_list& picked) {
    if (!is_open()) return 0;
    id_list ids = picked;
    std::sort(ids.begin(), ids.end());
    commit_unit unit(owner);
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        unit.join(column);
        if (!tab_tables::dbic_fd_fn_t[column.type](column, ids)) return 0;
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
    row_order rows;
    if (ids.size > 1) rows = in_order(ids);
    for (u64 c = 0; c < to.size; ++c) {
        if (rows.size && to[c]->field->allow_repeat) {
            if (!tab_tables::ubic_fd_fn_t[to[c]->type](*to[c], rows, values[c])) return false;
            continue;
        }
        // Whether a unique column takes a value depends on the order of the rows.
        for (u64 r = 0; r < ids.size; ++r)
            if (!update_cell(*to[c], ids[r], values[c].val_at(r))) return false;
    }
    return unit.commit();
}

}  // namespace vor::db::disk
