#include "db/disk/large_change.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <utility>

#include "db/disk/tab_fd.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::disk {

namespace {

// Measured with tables of a million rows and three to seven columns, in memory and read from the
// device: for neighbouring rows, new files are faster above about one row in this many. With few
// rows, creating and syncing files takes most of the time.
util::threshold one_in{"one row in so many makes a change large", 10, 1000};
util::threshold fewest{"rows of a large change", 10000, 2};

// Changed in place, a row far from all others takes as long as this many additional neighbours: it
// has blocks of its own, which are read, kept in memory and written. The value for deletes suits
// tables larger than the memory; otherwise a quarter would do.
constexpr u64 lone_update = 4, lone_delete = 39;

}  // namespace

bool large_change::pays(const tab& table, const id_list& ids, bool deletes) {
    const u64 all = table.rows(), lone = deletes ? lone_delete : lone_update;
    return ids.size >= fewest && disk_adt::row_set::fits(ids, all, one_in * (1 + lone)) &&
           ids.size + disk_adt::row_set(ids).groups() * lone > all / one_in;
}

large_change::large_change(tab& table) : large_change(table, disk_adt::row_set()) {}

large_change::large_change(tab& table, const id_list& ids)
    : large_change(table, disk_adt::row_set(ids)) {}

large_change::large_change(tab& table, disk_adt::row_set gone)
    : table(table), everything(gone.size() == 0), rows(std::move(gone)) {
    take_all_columns();
}

void large_change::take_all_columns() {
    columns.resize(0);
    for (auto at = table.columns.begin(); at; at = table.columns.next(at))
        columns.push_back(at->value.second.get());
}

large_change::large_change(tab& table, const name_list& names, adt::vector<dataset::col> given,
                           const id_list& ids)
    : table(table), rows(ids), order(in_order(ids)), values(std::move(given)) {
    const util::muted quiet;  // tab::update will say what is wrong
    if (!table.columns_at(names, columns) || columns.size != values.size) columns.resize(0);
}

bool large_change::run(bool others_read) {
    std::unique_lock one_at_a_time(table.building, std::try_to_lock);
    if (!one_at_a_time) {
        if (!everything) return false;
        // The thread that is building, as for a load, needs the table to finish.
        table.lock.unlock();
        one_at_a_time.lock();
        table.lock.lock();
    }
    adt::vector<tab::content> contents;  // destroyed before others build under the same names
    std::unique_lock nobody_changes(table.owner.changing, std::defer_lock);
    {
        std::optional<util::fair_lock::with_readers> readers;
        if (others_read) readers.emplace(table.lock);
        const auto start = util::fair_lock::clock::now();
        if (!build(contents, others_read)) return false;
        const auto work = util::fair_lock::clock::now() - start;
        if (readers)
            readers->end_with(nobody_changes);
        else if (!nobody_changes.try_lock_for(util::fair_lock::patience_after(work)))
            return false;  // the table is blocked, and a change row by row needn't wait
    }
    return table.install(contents, everything ? 0 : table.now_id());
}

// Fails if a column or a row is named twice: neither can be built twice.
bool large_change::build(adt::vector<tab::content>& contents, bool others_read) {
    if (!table.is_open() || !(columns.size || everything)) return false;
    if (everything) take_all_columns();  // another change may have reopened them
    if (values.size && rows.size() != order.size) return false;
    // Keeps the journal from being flushed meanwhile: the flush would wait for a column, and all
    // changes of other tables for the flush. A flush that is waiting already goes first, or it
    // would block all changes until this one has ended. But if others can't read the table
    // meanwhile, this waits for it only briefly.
    table.owner.changing.lock_shared(others_read ? util::fair_lock::for_long
                                                 : util::fair_lock::a_moment);
    const std::shared_lock others_change(table.owner.changing, std::adopt_lock);
    parts.resize(columns.size);
    for (u64 c = 0; c < columns.size; ++c) {
        tab_fd* const column = columns[c];
        if (std::find(columns.begin(), &columns[c], column) != &columns[c]) return false;
        parts[c] = {&rows, &order, values.size ? &values[c] : nullptr};
        contents.push_back({column, column->builder()});
        if (!everything) contents[c].built->take(*column, parts[c]);
    }
    return table.build_all(contents) == contents.size;
}

}  // namespace vor::db::disk
