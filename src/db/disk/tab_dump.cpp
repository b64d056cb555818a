// A table as a script that recreates it: a create statement, then an insert for each row.

#include <algorithm>

#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "db/row_file.h"
#include "disk_adt/damage_watch.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::disk {

namespace {

util::threshold chunk{"cells written at once", 10'000, 3};

// Files may contain a column called __id, which no statement accepts.
xstring name_to_save(const tab& table, const xstring& column) {
    if (!(column == row_id_name)) return column;
    xstring free = column;
    while (table.is_exists_field(free)) free = "_" + free;
    return free;
}

}  // namespace

bool tab::save_as_sql(const xstring& path, const xstring& table_name, bool overwrite) const {
    row_file file(row_format::sql, table_name);
    return file.open(path, overwrite, false) && write_script(file, table_name);
}

bool tab::save_as_sql(util::new_file& to, const xstring& table_name) const {
    row_file file(row_format::sql, table_name);
    file.open(to);
    return write_script(file, table_name);
}

bool tab::write_script(row_file& file, const xstring& table_name) const {
    if (!can_be_used()) return false;
    if (columns.count == 0) return util::refuse("the table %.*s has no column.\n", tab_name);
    xstring head = "create table " + normal_name(table_name) + " (";
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        const tab_fd& column = *at->value.second;
        if (at != columns.begin()) head.append(", ");
        head.append(normal_name(name_to_save(*this, at->value.first)) + " " +
                    type_name_t[column.type]);
        head.append(column.field->allow_repeat ? " (true, false)" : " (false, false)");
    }
    head.append(");");

    (void)file.write(head);  // a failure shows when the file is closed
    return save_rows(file);
}

bool tab::save_rows(row_file& file) const {
    bool room = true;
    const u64 rows_at_once = std::max<u64>(chunk / columns.count, 1);
    const disk_adt::damage_watch damage;
    u64 written = 0;
    id_list ids;
    while (room &&
           find_range_id(op_type::range, val(written + 1), val(written + rows_at_once), ids)) {
        dataset some;
        if (!select_all_from_id(ids, some)) break;
        for (xstring& column : some.names) column = name_to_save(*this, column);
        room = file.write(some);
        written += ids.size;
        ids.size = 0;
    }
    if (room && (written != rows() || damage.met()))
        return util::refuse("a part of the table %.*s can't be read.\n", tab_name);
    return file.close();
}

}  // namespace vor::db::disk
