// A table as CSV, and whole columns from files.
//
//   value files   the values of one column each (value_file.h)
//   entries       rows of one column with their ids (disk_adt/tools/whole_trees.h), in any order
//
// Columns are built beside the old ones and installed as by a load: a refusal changes nothing.

#include <algorithm>

#include "db/disk/column_builder.h"
#include "db/disk/row_order.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "db/disk/tab_tables.h"
#include "db/disk/tools/value_file.h"
#include "db/row_file.h"
#include "util/csv.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

// The new values of a column, in the order of its rows.
struct new_values {
    column_builder& built;
    const id_list* rows = nullptr;  // of the table's other columns; null: numbered from 1
    u64 count = 0;
    u64 last_id = 0;

    bool add(const val& v) { return add(rows ? next_row() : count + 1, v); }

    bool add(u64 id, const val& v) {
        if (id == 0 || id > greatest_row_id || (rows && id != next_row())) return false;
        ++count;
        last_id = id;
        return built.add(id, v);
    }

private:
    u64 next_row() const { return count < rows->size ? (*rows)[count] : 0; }
};

template <class T>
bool read_values(const xstring& path, new_values& to) {
    value_file<T> values(path);
    for (T v; values.next(v);)
        if (!to.add(val(v))) return false;
    return values.is_whole();
}

// Reads values as they come; rows says which of them each row has.
template <class T>
void read_entries(std::FILE* file, row_order& rows, adt::vector<val>& values) {
    for (field_sv<T> e; std::fread(static_cast<void*>(&e), sizeof e, 1, file) == 1;) {
        rows.push_back({e.row_id, values.size});
        values.push_back(val(e.value));
    }
}

#define VOR_READ_VALUES(T, ...) read_values<T>,
#define VOR_READ_ENTRIES(T, ...) read_entries<T>,
constexpr decltype(&read_values<u8>) read_values_t[] = {VOR_COLUMN_TYPES(VOR_READ_VALUES)};
constexpr decltype(&read_entries<u8>) read_entries_t[] = {VOR_COLUMN_TYPES(VOR_READ_ENTRIES)};
#undef VOR_READ_VALUES
#undef VOR_READ_ENTRIES

}  // namespace

bool tab::save_as_csv(const xstring& path, const xstring& separator, bool overwrite) const {
    row_file file(row_format::csv, separator);
    return is_open() && columns.count && file.open(path, overwrite, false) && save_rows(file);
}

bool tab::save_as_csvs(const xstring& path, const xstring& separator, bool overwrite) const {
    row_file file(row_format::csvs, separator);
    return is_open() && columns.count && file.open(path, overwrite, false) && save_rows(file);
}

bool tab::import_csv_from_str(const xstring& text, const xstring& separator) {
    util::csv_rows records(util::csv_text{text}, separator);
    return text.length == 0 || import_rows(records, false, "(str)");
}

bool tab::import_csvs_from_str(const xstring& text, const xstring& separator) {
    util::csv_rows records(util::csv_text{text}, separator);
    return text.length == 0 || import_rows(records, true, "(str)");
}

bool tab::load_bins(const name_list& names, const adt::vector<xstring>& paths) {
    row_target to;
    if (names.size != paths.size || !resolve(names, to)) return false;
    adt::vector<content> contents;
    u64 rows = 0;
    for (u64 c = 0; c < to.size; ++c) {
        contents.push_back({to[c], to[c]->builder()});
        new_values values{*contents[c].built};
        if (!read_values_t[to[c]->type](paths[c], values)) return refuse_content(contents[c]);
        if (c && values.count != rows) {
            return util::refuse("load column named %.*s failed(with different row after insert)!\n",
                                names[c]);
        }
        rows = values.count;
    }
    if (rows == 0) return true;  // the old ones stay
    const u64 built = build_all(contents);
    return built < contents.size ? refuse_content(contents[built]) : install(contents, rows);
}

// The table's only column may get any rows. With others beside it, it must keep its rows to stay in
// step: there has to be a value for each.
bool tab::import_column(const xstring& name, auto give) {
    tab_fd* column = column_at(name);
    if (!is_open() || !column) return false;
    const bool alone = columns.count == 1;
    id_list ids;
    if (!alone) all_id(ids);
    adt::vector<content> contents;
    contents.push_back({column, column->builder()});
    new_values values{*contents[0].built, alone ? nullptr : &ids};
    if (!give(*column, values) || (!alone && values.count != rows())) return false;
    if (values.count == 0) return true;  // the old ones stay
    return build_all(contents) && install(contents, alone ? values.last_id : now_id());
}

bool tab::import_from(const xstring& path, const xstring& column) {
    return import_column(
        column, [&](const tab_fd& c, new_values& to) { return read_values_t[c.type](path, to); });
}

bool tab::import_from(const adt::vector<val>& values, const xstring& column) {
    return import_column(column, [&](const tab_fd& c, new_values& to) {
        return std::all_of(values.begin(), values.end(), [&](const val& v) {
            val room;
            const val* cell = as_column(v, c.vi, room);
            return cell && to.add(*cell);
        });
    });
}

bool tab::import_from(std::FILE* entries, const xstring& column) {
    return import_column(column, [&](const tab_fd& c, new_values& to) {
        row_order rows;
        adt::vector<val> values;
        read_entries_t[c.type](entries, rows, values);
        std::sort(rows.begin(), rows.end(),
                  [](const row_pick& a, const row_pick& b) { return a.id < b.id; });
        for (const row_pick& row : rows)
            if (row.id == to.last_id || !to.add(row.id, values[row.at])) return false;
        return !std::ferror(entries);
    });
}

}  // namespace vor::db::disk
