// Replaces the content of whole columns: built beside the old one, put in place together. If a kill
// interrupts the latter, the next opening completes it (catalogue.h).

#include <algorithm>
#include <thread>
#include <vector>

#include "db/disk/catalogue.h"
#include "db/disk/column_builder.h"
#include "db/disk/column_files.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "disk_adt/bulk_build.h"
#include "util/side_by_side.h"

namespace vor::db::disk {

// Removes new files that killed changes have left, or failed ones couldn't remove: the repair of an
// install would put them in place, too.
static bool remove_abandoned(const xstring& dir) {
    leftovers left;
    return find_leftovers(dir, left) &&
           std::all_of(left.with_new.begin(), left.with_new.end(), [&](const xstring& column) {
               return column_files::remove_new(path_of(dir, column));
           });
}

u64 tab::build_all(const adt::vector<content>& contents) const {
    if (!remove_abandoned(dir)) {
        util::report_errno(path_of(dir, "*.new"));
        return 0;
    }
    std::vector<char> built(contents.size);
    util::side_by_side(contents.size, std::thread::hardware_concurrency(),
                       [&](u64 i) { built[i] = contents[i].built->build(); });
    const u64 whole = u64(std::find(built.begin(), built.end(), false) - built.begin());
    if (whole < contents.size || !lasts() || sync_files(dir, ".new")) return whole;
    util::report_errno(dir);
    return 0;
}

bool tab::install(adt::vector<content>& contents, u64 last_id) {
    if (!can_be_used() || !settle()) return false;
    const bool done = change_columns(catalogue_op::install, {}, [&](u64) {
        for (const content& c : contents) {
            tab_fd& column = *c.column;
            const auto [rows, idx] = column.files();
            if (!disk_adt::swap_in(*rows) || !idx->swap_in()) return false;
            column.reload();
        }
        return true;
    });
    if (!done) return false;
    // The new files are in place, or the repair will put them there: the builders must leave them.
    for (const content& c : contents) c.built->keep();
    for (auto at = columns.begin(); at; at = columns.next(at))
        at->value.second->field->last_id = last_id;
    return true;
}

}  // namespace vor::db::disk
