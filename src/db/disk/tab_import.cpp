// CSV rows that are appended one by one, like those of an insert.

#include <cstdio>

#include "db/disk/commit_unit.h"
#include "db/disk/csv_cell.h"
#include "db/disk/tab.h"
#include "util/csv.h"

namespace vor::db::disk {

using got = util::csv_rows::got;
using cell_list = adt::vector<xstring_view>;

namespace {

template <class T>
fit to_column(const xstring_view& text, val& out) {
    T v;
    const fit how = text_to_column(text, v);
    if (how == fit::taken) out = val(v);
    return how;
}

#define VOR_TO_COLUMN(T, ...) to_column<T>,
constexpr decltype(&to_column<u8>) to_column_t[] = {VOR_COLUMN_TYPES(VOR_TO_COLUMN)};
#undef VOR_TO_COLUMN

// False when a cell holds no value of its column's type.
bool read_row(const cell_list& cells, const adt::vector<val_info>& types, bool hex,
              adt::vector<val>& out) {
    val room;
    xstring_view text;
    for (u64 i = 0; i < cells.size; ++i) {
        if (!read_cell(cells[i], hex && types[i].is_string(), room, text)) return false;
        if (to_column_t[types[i].index()](text, out[i]) != fit::taken) return false;
    }
    return true;
}

}  // namespace

bool tab::import_csv(const xstring& path, const xstring& separator, bool hex) {
    if (!util::check_csv_or_csvs(path, separator)) return false;
    util::csv_rows records(path, separator);
    if (!records.is_open()) {
        std::printf("unable to open file %.*s\n", int(path.length), path.data);
        return false;
    }
    return import_rows(records, hex, hex ? "csvs" : "csv");
}

bool tab::import_rows(util::csv_rows& records, bool hex, const char* label) {
    cell_list cells;
    const got header = records.next(cells);
    if (header != got::record) return header == got::end;

    name_list names;
    adt::vector<val_info> types;
    for (const xstring_view& name : cells) {
        names.push_back(xstring(name));
        types.push_back({});
        if (vi_of(names[names.size - 1], types[types.size - 1])) continue;
        std::printf("not such column named %.*s\n", int(name.length), name.data);
        return false;
    }
    row_target target;
    const bool complete = resolve(names, target);  // else the first row is refused

    // What stands before a refused record stays.
    commit_unit unit(owner);
    adt::vector<val> row;
    row.resize(names.size);
    int line = 1;
    got next;
    for (; (next = records.next(cells)) == got::record && cells.size == names.size; ++line) {
        if (complete && read_row(cells, types, hex, row) && insert_row(target, row) &&
            unit.checkpoint())
            continue;
        std::printf("import %s failed at the %d line: %.*s...\n", label, line, int(cells[0].length),
                    cells[0].data);
        (void)unit.commit();
        return false;
    }
    if (next != got::end) std::printf("there is invalid data in line: %d\n", line);
    return unit.commit() && next == got::end;
}

}  // namespace vor::db::disk
