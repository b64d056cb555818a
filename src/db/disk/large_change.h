// An update or a delete of so many rows that their columns are written anew, as by a load.
//
// A statement makes it while it holds its locks, and keeps those of tables to run it. So nobody
// else changes what it has read, but others read on, a column when its new files are written. Only
// their exchange stops everybody.

#pragma once

#include "db/disk/row_change.h"
#include "db/disk/tab.h"

namespace vor::db::disk {

class large_change {
public:
    // Whether this is faster than changing the rows where they are.
    static bool pays(const tab& table, const id_list& ids, bool deletes);

    // Truncates the table.
    explicit large_change(tab& table);

    // Deletes rows of it.
    large_change(tab& table, const id_list& ids);

    // Updates them, like tab::update.
    large_change(tab& table, const name_list& names, adt::vector<dataset::col> values,
                 const id_list& ids);

    // The caller has kept the table's lock since the rows were found, and not that of changes.
    // Others may read meanwhile only if he has no lock that comes behind it, as they would wait for
    // each other (db/sql/statement_locks.h).
    // False: the table is as it was. tab::del and tab::update may do it all the same.
    bool run(bool others_read = true);

private:
    large_change(tab& table, disk_adt::row_set gone);
    void take_all_columns();
    bool build(adt::vector<tab::content>& contents, bool others_read);

    tab& table;
    const bool everything = false;  // goes
    const disk_adt::row_set rows;
    row_order order;
    tab::row_target columns;
    adt::vector<dataset::col> values;  // of each column; none: the rows are deleted
    adt::vector<row_change> parts;
};

}  // namespace vor::db::disk
