#include "db/sql/condition.h"

#include <algorithm>

#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::op_type;

namespace {

// The cells of up to this many rows are read before the index is asked.
util::threshold few_rows{"rows whose cells are looked at anyway", 64, 1};
// An index returns this many ids in the time it takes to read one cell.
util::threshold ids_for_a_row{"ids in the time of a cell", 8, 1};

void keep_common(id_list& ids, id_list& with) {
    id_list both;
    tab::id_and(ids, with, both, false);
    ids.swap(both);
}

}  // namespace

void condition::keep(id_list& ids) {
    id_list found;
    find(found, everything);
    keep_common(ids, found);
}

// ---- comparison

bool comparison::find(id_list& out, u64 most) {
    if (!negated) return find_matching(out, most);
    if (most != everything) return false;
    id_list all, matching;
    find_matching(matching, everything);
    table.find_id(column, op_type::all, {}, {}, all);
    tab::id_complement(all, matching, out, false);
    return true;
}

void comparison::keep(id_list& ids) {
    if (ids.size < few_rows && keep_by_cells(ids)) return;
    const bool is_part = ids.size < table.rows() / ids_for_a_row;
    const u64 most = is_part ? ids.size * ids_for_a_row : everything;
    id_list matching;
    if ((is_part && matches_many(ids)) || !find_matching(matching, most)) {
        if (keep_by_cells(ids)) return;
        find_matching(matching, everything);
    }
    if (!negated) return keep_common(ids, matching);
    id_list rest;
    tab::id_complement(ids, matching, rest, false);
    ids.swap(rest);
}

// Whether the index would return too many rows, judging by the first of these.
bool comparison::matches_many(const id_list& ids) const {
    id_list some;
    adt::vector<val> cells;
    while (some.size < std::min<u64>(ids.size, few_rows)) some.push_back(ids[some.size]);
    if (!table.select_from_id(column, some, cells)) return false;
    const u64 matching = std::count_if(cells.begin(), cells.end(),
                                       [this](const val& cell) { return matches(cell); });
    return matching * (table.rows() / some.size) > ids.size * ids_for_a_row;
}

// False, without a change, when the cells can't be read.
bool comparison::keep_by_cells(id_list& ids) const {
    adt::vector<val> cells;
    if (!table.select_from_id(column, ids, cells)) return false;
    u64 kept = 0;
    for (u64 i = 0; i < ids.size; ++i)
        if (matches(cells[i]) != negated) ids[kept++] = ids[i];
    ids.size = kept;
    return true;
}

// ---- value_range

value_range::value_range(const tab& table, const xstring& column, const disk::bounds<val>& wanted)
    : comparison(table, column), above_lo(wanted.above_lo), below_hi(wanted.below_hi) {
    if (wanted.lo) lo = *wanted.lo;
    if (wanted.hi) hi = *wanted.hi;
}

disk::bounds<val> value_range::within() const {
    return {lo.is_null() ? nullptr : &lo, hi.is_null() ? nullptr : &hi, above_lo, below_hi, rows};
}

bool value_range::find_matching(id_list& out, u64 most) const {
    return find_few({.most = most}, out);
}

bool value_range::find_few(disk::portion wanted, id_list& out) const {
    out.resize(0);
    return table.find_few(column, within(), wanted, out);
}

bool value_range::matches(const val& cell) const {
    return within().has(cell);
}

bool value_range::intersect(const value_range& other) {
    if (!is_on(other.column)) return false;
    const i64 from = adt::order<val>::cmp(lo, other.lo), to = adt::order<val>::cmp(other.hi, hi);
    if (from < 0 || (from == 0 && other.above_lo)) {
        lo = other.lo;
        above_lo = other.above_lo;
    }
    if (!other.hi.is_null() && (hi.is_null() || to < 0 || (to == 0 && other.below_hi))) {
        hi = other.hi;
        below_hi = other.below_hi;
    }
    return true;
}

void value_range::put_in_order(id_list& ids) const {
    if (has_one_value()) return;
    adt::vector<val> cells;
    if (!table.select_from_id(column, ids, cells)) return;
    id_list places, sorted;
    for (u64 i = 0; i < ids.size; ++i) places.push_back(i);
    std::stable_sort(places.begin(), places.end(),
                     [&](u64 a, u64 b) { return adt::key_less(cells[a], cells[b]); });
    for (const u64 place : places) sorted.push_back(ids[place]);
    ids.swap(sorted);
}

// ---- value_list

void sort_values(adt::vector<val>& values) {
    if (!std::is_sorted(values.begin(), values.end(), adt::key_less<val>))
        std::sort(values.begin(), values.end(), adt::key_less<val>);
    const auto same = [](const val& a, const val& b) { return !adt::key_less(a, b); };
    values.size = std::unique(values.begin(), values.end(), same) - values.begin();
}

bool value_list::find_matching(id_list& out, u64 most) const {
    out.resize(0);
    for (const val& v : values) {
        id_list found;
        if (!table.find_few(column, {&v, &v}, {.most = most - out.size}, found)) return false;
        if (out.size == 0) {
            out.swap(found);
        } else {
            for (const u64 id : found) out.push_back(id);
        }
    }
    disk_adt::sort_ids(out);
    return true;
}

bool value_list::matches(const val& cell) const {
    return std::binary_search(values.begin(), values.end(), cell, adt::key_less<val>);
}

// ---- value_of_column

bool value_of_column::find_matching(id_list& out, u64 most) const {
    if (most != everything) return false;
    id_list rows;
    adt::vector<val> values;
    if (!other.find_id(theirs, op_type::one_each, {}, {}, rows)) other.all_id(rows);  // damaged
    other.select_from_id(theirs, rows, values);
    sort_values(values);
    return value_list(table, column, std::move(values), false).find(out, most);
}

bool value_of_column::matches(const val& cell) const {
    id_list first;
    other.find_few(theirs, {&cell, &cell}, {.most = 1}, first);
    return first.size != 0;
}

// ---- numbered

bool numbered::find(id_list& out, u64 most) {
    const u64 count = column.length ? a : b - a + 1;
    if (count > most) return false;
    out.resize(0);
    if (column.length) {
        table.find_id(column, op, val(a), {}, out);
    } else {
        table.find_range_id(op, val(a), val(b), out);
    }
    return true;
}

// ---- Rows given by their ids

row_list::row_list(id_list&& found) : ids(std::move(found)) {
    disk_adt::sort_ids(ids);
}

bool row_list::find(id_list& out, u64 most) {
    if (ids.size > most) return false;
    out = ids;
    return true;
}

void row_list::keep(id_list& of) {
    u64* at = ids.begin();
    u64 kept = 0;
    for (const u64 id : of) {
        at = std::lower_bound(at, ids.end(), id);
        if (at != ids.end() && *at == id) of[kept++] = id;
    }
    of.size = kept;
}

bool row_numbers::find(id_list& out, u64 most) {
    if (ids.size > most) return false;
    out.resize(0);
    for (const u64 id : ids) table.find_id(disk::row_id_name, op_type::eq, val(id), {}, out);
    return true;
}

}  // namespace vor::db::sql
