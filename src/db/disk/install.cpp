// Replaces the content of whole columns: built beside, put in place together.

#include "db/disk/catalogue.h"
#include "db/disk/column_builder.h"
#include "db/disk/column_files.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "disk_adt/bulk_build.h"

namespace vor::db::disk {

// From the armed record on the new contents win: whatever ends this half-way, the next opening puts
// the rest in place.
bool tab::install(adt::vector<content>& contents, u64 last_id) {
    if (!can_be_used() || !settle()) return false;
    catalogue::change change(*meta, catalogue::op::install, {});
    if (!change) return false;
    for (const content& c : contents) c.built->keep();
    for (const content& c : contents) {
        tab_fd& column = *c.column;
        const auto [rows, idx] = column.files();
        if (!disk_adt::swap_in(*rows) || !idx->swap_in()) {
            change.leave_to_repair();
            return false;
        }
        column.reload();
        ++column.changes;
        column.field->last_id = last_id;
    }
    return change.finish();
}

bool tab::truncate() {
    if (!can_be_used()) return false;
    adt::vector<content> empty;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        empty.push_back({&column, column.builder()});
        if (!empty[empty.size - 1].built->build()) return false;
    }
    return install(empty, 0);
}

}  // namespace vor::db::disk
