// Loads whole tables.
//
// A CSV file replaces a table's content. One pass checks the file and fills a builder for each
// column; the live columns are touched only if all of it was good.

#include <algorithm>

#include "db/disk/column_builder.h"
#include "db/disk/csv_cell.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "util/csv.h"
#include "util/process.h"
#include "util/refuse.h"
#include "util/settings.h"

namespace vor::db::disk {

using got = util::csv_rows::got;
using cell_list = adt::vector<xstring_view>;

namespace {

// Block size of the file. A line that crosses the end of a block needs room for another two.
u64 bytes_at_once(bool big) {
    return big ? std::min<u64>(util::csv_once_size, util::usable_memory() / 64)
               : u64{util::csv_rows::default_block};
}

// Where the values of a column come from and go to.
struct loaded {
    xstring name;
    u64 cell;  // its place in every record
    bool hex;
    u64 type;
    column_builder* built;

    bool add(u64 row, const xstring_view& text_of_cell) const {
        cell_room room;
        xstring_view text;
        return read_cell(text_of_cell, hex, room, text) && built->add_text(row, text) == fit::taken;
    }
};

// False unless the header has the name exactly once.
bool find_cell(const cell_list& header, const xstring& name, u64& at) {
    u64 found = 0;
    for (u64 i = 0; i < header.size; ++i) {
        if (!(header[i] == name)) continue;
        at = i;
        ++found;
    }
    return found == 1;
}

bool refuse_column(const loaded& column, bool big) {
    return util::refuse(big ? "export filed '%.*s' failed\n" : "load column named %.*s failed!\n",
                        column.name);
}

// Reads all records after the header. Rows are numbered from 1.
bool read_rows(util::csv_rows& records, const adt::vector<loaded>& columns, bool big, u64& rows) {
    cell_list cells;
    got next;
    while ((next = records.next(cells)) == got::record) {
        if (cells.size != records.width) return records.refuse_width(cells);
        ++rows;
        for (const loaded& column : columns) {
            const xstring_view& cell = cells[column.cell];
            if (column.add(rows, cell)) continue;
            refuse_cell(records, column.name, column.type, cell, column.hex);
            return refuse_column(column, big);
        }
    }
    return next == got::end;
}

}  // namespace

bool tab::refuse_content(const content& not_built) const {
    const auto& [column, built] = not_built;
    if (!built->repeated.is_null()) column->refuse_repeat(tab_name, built->repeated);
    return util::refuse("the column named %.*s insert failed.\n", column->name());
}

bool tab::load_columns(const xstring& path, const xstring& separator, bool hex, bool big) {
    const std::lock_guard one_at_a_time(building);
    // db::go_on may just be reopening the table after a failure.
    std::shared_lock using_database(owner.lock);
    if (!can_be_used()) return false;
    if (columns.count == 0) return util::check_csv_or_csvs(path, separator);

    util::csv_rows records(path, separator, bytes_at_once(big));
    records.skip_marks = true;
    cell_list header;
    if (records.next(header) == got::error)
        return util::refuse("unable check csv/csvs when open file: %.*s\n", path);
    adt::vector<content> contents;
    adt::vector<loaded> from;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        contents.push_back({&column, column.builder()});
        from.push_back({at->value.first, 0, hex && column.vi.is_string(), column.type,
                        contents[contents.size - 1].built.get()});
        loaded& last = from[from.size - 1];
        if (find_cell(header, last.name, last.cell)) continue;
        util::refuse("the first line, split by \"%.*s\", must name the column %.*s once\n",
                     separator, last.name);
        refuse_column(last, big);
        return records.note_quotes(header);
    }
    using_database.unlock();

    u64 rows = 0;
    if (!read_rows(records, from, big, rows)) return false;
    if (rows == 0) return true;  // the old rows stay
    const u64 built = build_all(contents);
    if (built < contents.size) return refuse_content(contents[built]);
    const exchange_locks alone(*this);
    return install(contents, rows);
}

u64 tab::first_rows::add(const row_target& to, const adt::vector<val>& values) {
    if (rows == 0) {
        contents.resize(0);
        for (tab_fd* column : to) contents.push_back({column, column->builder()});
    }
    for (u64 c = 0; c < to.size; ++c) {
        if (contents[c].column != to[c]) return 0;
    }
    val cell;
    for (u64 i = 0; i < values.size; ++i) {
        const content& column = contents[i % to.size];
        if (val_to_column(values[i], column.column->vi, cell) != fit::taken) return i / to.size;
        rows += i % to.size == 0;
        column.built->add(rows, cell);
    }
    return values.size / to.size;
}

bool tab::first_rows::install(tab& table) {
    if (!rows || table.build_all(contents) < contents.size) return false;
    const exchange_locks alone(table);
    return table.now_id() == 0 && table.install(contents, rows);
}

}  // namespace vor::db::disk
