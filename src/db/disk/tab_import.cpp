// CSV rows that are appended one by one, like those of an insert.

#include "db/disk/commit_unit.h"
#include "db/disk/csv_cell.h"
#include "db/disk/tab.h"
#include "util/csv.h"
#include "util/refuse.h"
#include "util/threshold.h"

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

util::threshold most_at_once{"rows imported at once", 256, 2};

// Rows on their way into the table.
struct csv_batch {
    adt::vector<val> values;
    u64 rows = 0;

    // Returns how many cells come before the first invalid one. If there is one, no row is added.
    u64 add(const cell_list& cells, const adt::vector<val_info>& types, bool hex) {
        const u64 begin = rows * cells.size;
        values.resize(begin + cells.size);
        cell_room room;
        xstring_view text;
        for (u64 i = 0; i < cells.size; ++i) {
            if (!read_cell(cells[i], hex && types[i].is_string(), room, text) ||
                to_column_t[types[i].index()](text, values[begin + i]) != fit::taken) {
                values.size = begin;
                return i;
            }
        }
        ++rows;
        return cells.size;
    }
    void clear() { values.size = rows = 0; }
};

// Prints the beginning of the refused record. The header is line 0.
bool refuse_line(util::csv_rows& records, bool hex, const char* source, u64 line) {
    cell_list cells;
    bool found = records.rewind();
    for (u64 i = 0; i <= line && found; ++i) found = records.next(cells) == got::record;
    const xstring_view title = found ? cells[0] : xstring_view();
    return util::refuse("import %s%s failed at the %lu line: %.*s...\n", hex ? "csvs" : "csv",
                        source, line, title);
}

}  // namespace

bool tab::import_csv(const xstring& path, const xstring& separator, bool hex) {
    if (!util::check_csv_or_csvs(path, separator)) return false;
    util::csv_rows records(path, separator);
    if (!records.is_open()) return util::refuse("unable to open file %.*s\n", path);
    return import_rows(records, hex, "");
}

bool tab::import_rows(util::csv_rows& records, bool hex, const char* source) {
    records.skip_marks = true;
    cell_list cells;
    const got header = records.next(cells);
    if (header != got::record) return header == got::end;

    name_list names;
    adt::vector<val_info> types;
    for (const xstring_view& name : cells) {
        names.push_back(xstring(name));
        types.push_back({});
        if (vi_of(names[names.size - 1], types[types.size - 1])) continue;
        util::refuse("not such column named %.*s\n", name);
        return records.note_quotes(cells);
    }
    row_target target;
    const bool complete = resolve(names, target);  // if not, the first row is refused

    // Rows before a refused record stay. On a full disk, that is the first one that could not be
    // written: the table's row count tells which.
    commit_unit unit(owner);
    const u64 before = rows();
    const auto imported = [&] { return rows() - before; };
    const auto refused = [&] {
        (void)commit_unit::settle(owner);
        refuse_line(records, hex, source, imported() + 1);
        return util::refuse("rows imported before line %lu: %lu\n", records.line(), imported());
    };
    csv_batch batch;
    got next;
    for (;;) {
        next = records.next(cells);
        const bool is_row = next == got::record && cells.size == names.size;
        const u64 taken = is_row && complete ? batch.add(cells, types, hex) : 0;
        const bool fits = is_row && complete && taken == cells.size;
        if (fits && batch.rows < most_at_once) continue;

        if (insert_rows(target, batch.values) < batch.rows || !unit.checkpoint(batch.rows))
            return refused();
        if (!is_row) break;
        if (!fits) {
            if (complete)
                refuse_cell(records, names[taken], types[taken].index(), cells[taken], hex);
            return refused();
        }
        batch.clear();
    }
    if (!commit_unit::settle(owner)) return refused();
    if (next == got::end) return true;
    return util::refuse("there is invalid data in line: %lu\nrows imported before line %lu: %lu\n",
                        imported() + 1, records.line(), imported());
}

}  // namespace vor::db::disk
