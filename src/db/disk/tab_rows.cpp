// Inserting, updating and deleting rows. Columns are changed one after the other, so that the trees
// of each stay in the processor's cache while its cells are changed.

#include <algorithm>

#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "db/disk/tab_tables.h"
#include "disk_adt/node_store.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

// Prints why a column didn't take a value. Failed writes and damage were reported before.
bool refuse_value(const tab& table, tab_fd& column, const val& v) {
    const auto [rows, idx] = column.files();
    for (const disk_adt::node_store* store : {rows, idx->store()})
        if (store && store->has_failed()) return false;
    val room;
    id_list having;
    const val* cell = as_column(v, column.vi, room);
    // A direct-mapped column doesn't take all values of its type.
    if (!cell || !column.select(op_type::eq, *cell, {}, having))
        return tab_fd::refuse(column.name(), column.vi, v);
    return column.refuse_repeat(table.name(), *cell);  // an integer column has 7 for 7.5
}

// The same for the first value of many that doesn't fit.
bool refuse_one(const tab& table, tab_fd& column, const dataset::col& values, const id_list& ids) {
    val room;
    for (u64 r = 0; r < ids.size; ++r) {
        if (!as_column(values.val_at(r), column.vi, room))
            return refuse_value(table, column, values.val_at(r));
    }
    return false;
}

}  // namespace

bool tab::resolve(const name_list& names, row_target& out) const {
    out.resize(0);
    row_target found;
    if (!can_be_used() || !columns_at(names, found)) return false;
    for (tab_fd*& column : found) {
        if (std::find(found.begin(), &column, column) != &column)
            return util::refuse("the field named %.*s appears twice.\n", column->name());
    }
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        if (std::find(found.begin(), found.end(), at->value.second.get()) == found.end())
            return util::refuse("the field named %.*s is missing: all columns must be named.\n",
                                at->value.first);
    }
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
        while (done < rows && to[c]->insert(values[done * to.size + c])) ++done;
        if (done < rows) refuse_value(*this, *to[c], values[done * to.size + c]);
        // The columns before this one have taken rows that it hasn't: undo these.
        for (u64 before = 0; before < c; ++before) {
            for (u64 row = done; row < rows; ++row) to[before]->undo_insert();
        }
        rows = done;
    }
    return unit.commit() ? rows : 0;
}

u64 tab::del(const id_list& picked) {
    if (!can_be_used()) return 0;
    id_list ids = picked;
    std::sort(ids.begin(), ids.end());
    commit_unit unit(owner);
    u64 gone = 0;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        unit.join(column);
        const u64 before = column.size();
        if (!column.delete_rows(ids)) return 0;
        const u64 found = before - column.size();
        if (&column == reference()) gone = found;
        if (found == gone) continue;
        (found < gone ? column : *reference()).files().rows->report_damage();
        return 0;
    }
    return unit.commit() ? ids.size : 0;
}

bool tab::update(const name_list& names, const adt::vector<dataset::col>& values,
                 const id_list& ids) {
    if (ids.size == 0) return true;
    row_target to;
    if (!can_be_used() || names.size != values.size || !columns_at(names, to)) return false;
    commit_unit unit(owner);
    unit.join(to);
    row_order rows;
    if (ids.size > 1) {
        rows = in_order(ids);
        const auto same = [](const row_pick& a, const row_pick& b) { return a.id == b.id; };
        rows.size = u64(std::unique(rows.begin(), rows.end(), same) - rows.begin());
    }
    for (u64 c = 0; c < to.size; ++c) {
        if (rows.size && to[c]->field->allow_repeat) {
            if (!to[c]->update_rows(rows, values[c]))
                return refuse_one(*this, *to[c], values[c], ids);
            continue;
        }
        // Whether a unique column takes a value depends on the order of the rows.
        for (u64 r = 0; r < ids.size; ++r)
            if (!to[c]->update(ids[r], values[c].val_at(r)))
                return refuse_value(*this, *to[c], values[c].val_at(r));
    }
    return unit.commit();
}

}  // namespace vor::db::disk
