// What the cells of a CSV file say: text as it is, or, in CSVS files, texts as hexadecimal digits.

#pragma once

#include "db/val.h"

namespace vor::db::disk {

// The text of a cell, which lies in the cell itself or in room. False for a cell longer than any
// text can be.
inline bool read_cell(const xstring_view& cell, bool hex, val& room, xstring_view& text) {
    if (!hex) {
        text = cell;
        return cell.length <= 256;
    }
    room = val::val_hex2str(cell.data, cell.length);
    text = room.text();
    return !room.is_null();
}

}  // namespace vor::db::disk
