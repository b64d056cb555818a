// Reads the cells of a CSV file: plain text or, in CSVS files, texts as hexadecimal digits.

#pragma once

#include "algorithm/code_point.h"
#include "algorithm/str.h"
#include "db/val.h"
#include "util/csv.h"
#include "util/refuse.h"

namespace vor::db::disk {

using cell_room = char[longest_cell];

// The text of a cell, which lies in the cell itself or in room. False for a cell longer than any
// text can be and, with hex, for one that holds anything but pairs of digits.
inline bool read_cell(const xstring_view& cell, bool hex, cell_room& room, xstring_view& text) {
    text = hex ? xstring_view(room, cell.length / 2) : cell;
    if (text.length > longest_cell) return false;
    return !hex || (cell.length % 2 == 0 && algorithm::str::hex_to_raw(room, cell));
}

// Prints that this cell of the last record is no value of its column's type. Always false.
inline bool refuse_cell(const util::csv_rows& records, const xstring& column, u64 type,
                        const xstring_view& cell, bool hex) {
    constexpr u64 shown = 40;
    const xstring_view beginning = algorithm::beginning(cell, shown);
    const char* more = cell.length > shown ? "..." : "";
    if (type_info_t[type].is_string())
        return util::refuse(hex ? "line %lu, column %.*s: \"%.*s%s\" is not a text of at most %lu "
                                  "bytes in hexadecimal digits\n"
                                : "line %lu, column %.*s: \"%.*s%s\" is longer than %lu bytes\n",
                            records.line(), column, beginning, more, type_info_t[type].max_text());
    return util::refuse("line %lu, column %.*s: \"%.*s%s\" is not a valid %s\n", records.line(),
                        column, beginning, more, type_name_t[type]);
}

}  // namespace vor::db::disk
