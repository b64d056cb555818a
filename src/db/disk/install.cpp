// Replaces the content of whole columns: built beside, put in place together.

#include "db/disk/catalogue.h"
#include "db/disk/column_builder.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "disk_adt/bulk_build.h"

namespace vor::db::disk {

bool tab::install(adt::vector<content>& contents, u64 last_id) {
    if (!can_be_used() || !settle()) return false;
    const bool done = change_columns(catalogue_op::install, {}, [&](u64) {
        for (const content& c : contents) c.built->keep();
        for (const content& c : contents) {
            tab_fd& column = *c.column;
            const auto [rows, idx] = column.files();
            if (!disk_adt::swap_in(*rows) || !idx->swap_in()) return false;
            column.reload();
            ++column.changes;
        }
        return true;
    });
    if (!done) return false;
    for (auto at = columns.begin(); at; at = columns.next(at))
        at->value.second->field->last_id = last_id;
    return true;
}

}  // namespace vor::db::disk
