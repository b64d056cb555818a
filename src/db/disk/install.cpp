// Replaces the content of whole columns: built beside, put in place together.

#include "db/disk/catalogue.h"
#include "db/disk/column_builder.h"
#include "db/disk/column_files.h"
#include "db/disk/tab.h"
#include "db/disk/tab_tables.h"
#include "disk_adt/bulk_build.h"

namespace vor::db::disk {

std::unique_ptr<column_builder> tab::builder_of(const tab_fd& column) const {
    return tab_tables::build_fd_fn_t[column.type](column.path, column.field->allow_repeat);
}

// From the armed record on the new contents win: whatever ends this half-way, the next opening puts
// the rest in place.
bool tab::install(adt::vector<content>& contents, u64 last_id) {
    if (!is_open() || !settle()) return false;
    catalogue::change change(*meta, catalogue::op::install, {});
    if (!change) return false;
    for (const content& c : contents) c.built->keep();
    for (const content& c : contents) {
        tab_fd& column = *c.column;
        const auto [rows, idx] = tab_tables::stores_fd_fn_t[column.type](column);
        if (!disk_adt::swap_in(*rows) || !disk_adt::swap_in(*idx)) {
            change.leave_to_repair();
            return false;
        }
        tab_tables::reload_fd_fn_t[column.type](column);
        column.field->last_id = last_id;
    }
    return change.finish();
}

bool tab::truncate() {
    if (!is_open()) return false;
    adt::vector<content> empty;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd* column = at->value.second;
        empty.push_back({column, builder_of(*column)});
        if (!empty[empty.size - 1].built->build()) return false;
    }
    return install(empty, 0);
}

}  // namespace vor::db::disk
