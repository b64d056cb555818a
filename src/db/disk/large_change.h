// An update or a delete of so many rows that whole columns are rewritten, as by a load.
//
// A statement creates it while it holds its locks, and keeps those of tables to run it. So nothing
// else can change what it has read, but others can go on reading, except a column while its new
// files are written. The exchange of the files blocks the whole table, and changes of all others.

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

    // The caller must have held the table's lock exclusively since the rows were found, and must
    // not hold db::changing. others_read lets others read the table meanwhile; the caller must then
    // hold no lock that comes after the table's, or they could deadlock (db/sql/statement_locks.h).
    // False: the table is unchanged. tab::del and tab::update may still succeed.
    bool run(bool others_read = true);

private:
    large_change(tab& table, disk_adt::row_set gone);
    void take_all_columns();
    bool build(adt::vector<tab::content>& contents, bool others_read);

    tab& table;
    const bool everything = false;  // is deleted
    const disk_adt::row_set rows;
    row_order order;
    tab::row_target columns;
    adt::vector<dataset::col> values;  // of each column; none: the rows are deleted
    adt::vector<row_change> parts;
};

}  // namespace vor::db::disk
