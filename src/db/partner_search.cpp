#include "db/partner_search.h"

namespace vor::db::disk {

join_keys::join_keys(const dataset& set, u64 column, val_info partners) {
    cells.reserve_raw(set.rows());
    for (const dataset::row& line : set.lines) cells.push_back(&line.values[column]);
    if (!dataset::col::is_read_as(set.kind(column), partners)) return;
    for (const val* cell : cells) read.add(dataset::no_row, *cell);
    readable = read.read_as(partners);
    for (u64 i = 0; i < cells.size; ++i) cells[i] = &read.values[i];
}

partner_search::partner_search(const dataset& set, u64 column, val_info kind)
    : kind(kind), own(set.kind(column)), keys(set, column, kind), places(1) {
    for (u64 i = 0; i < keys.cells.size; ++i)
        if (!keys.cells[i]->is_null()) places.find_or_add(keys.cells[i], i);
}

bool partner_search::find(const dataset& other, u64 column, adt::vector<u64>& out) const {
    const join_keys theirs(other, column, own);
    if (!theirs.readable || !keys.readable) return false;
    out.reserve_raw(theirs.cells.size);
    out.size = 0;
    for (const val* cell : theirs.cells) out.push_back(places.find(cell));
    return true;
}

}  // namespace vor::db::disk
