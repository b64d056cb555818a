// Finding rows by a condition, combining their ids, reading their cells.

#include <algorithm>
#include <functional>

#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "disk_adt/node_store.h"
#include "disk_adt/row_set.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

// Up to this many ids, a row that doesn't exist fails the fetch; longer lists get default values.
constexpr u64 strict_fetch = 3;

void sort_unless(bool sorted, id_list& a, id_list& b) {
    if (sorted) return;
    disk_adt::sort_ids(a);
    disk_adt::sort_ids(b);
}

// Calls read() with the rows in the order of their ids. Most lists have that order already: they
// are passed in short pieces, which reuse a little memory.
template <class reader>
void each_stretch(const id_list& ids, reader read) {
    constexpr u64 stretch = 4096;
    const auto out_of_order = std::greater_equal<u64>();
    if (std::adjacent_find(ids.begin(), ids.end(), out_of_order) != ids.end())
        return read(in_order(ids));
    row_order rows;
    rows.reserve_raw(std::min(ids.size, stretch));
    for (u64 at = 0; at < ids.size;) {
        rows.size = 0;
        for (; at < ids.size && rows.size < stretch; ++at) rows.push_back({ids[at], at});
        read(rows);
    }
}

}  // namespace

u64 tab::rows() const {
    tab_fd* column = reference();
    return column ? column->size() : 0;
}

u64 tab::now_id() const {
    tab_fd* column = reference();
    if (!column) return 0;
    const std::shared_lock hold(column->lock);
    return column->field->last_id;
}

bool tab::all_id(id_list& out) const {
    return find_range_id(op_type::all, {}, {}, out);
}

bool tab::find_id(const xstring& name, op_type op, const val& a, const val& b, id_list& out) const {
    if (tab_fd* column = column_at(name)) {
        return column->select(op, a, b, out);
    }
    if (!(name == row_id_name) || op != op_type::eq)
        return util::refuse("note: __id only support operator ==\n");
    tab_fd* column = reference();
    val found;
    const u64 id = u64(val::val_x2u64(a, true));
    if (!column || !column->read(id, found)) return false;
    out.push_back(id);
    return true;
}

bool tab::find_few(const xstring& name, const bounds<val>& within, portion wanted,
                   id_list& out) const {
    tab_fd* column = column_at(name);
    return column && column->select_few(within, wanted, out);
}

bool tab::find_stretch(const xstring& name, const bounds<val>& within, bool learn,
                       row_stretch& out) const {
    tab_fd* column = column_at(name);
    return column && column->find_stretch(within, learn, out);
}

bool tab::find_range_id(op_type op, const val& a, const val& b, id_list& out) const {
    tab_fd* column = reference();
    return column && column->select(op, a, b, out);
}

void tab::id_or(id_list& a, id_list& b, id_list& out, bool sorted) {
    if (a.size == 0) return out.swap(b);
    if (b.size == 0) return out.swap(a);
    sort_unless(sorted, a, b);
    out.resize(a.size + b.size);
    out.size = std::set_union(a.begin(), a.end(), b.begin(), b.end(), out.begin()) - out.begin();
}

void tab::id_and(id_list& a, id_list& b, id_list& out, bool sorted) {
    out.resize(0);
    if (a.size == 0 || b.size == 0) return;
    sort_unless(sorted, a, b);
    out.resize(std::min(a.size, b.size));
    out.size =
        std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), out.begin()) - out.begin();
}

void tab::id_complement(id_list& a, id_list& b, id_list& out, bool sorted) {
    out.resize(0);
    if (a.size == 0) return;
    if (b.size == 0) return out.swap(a);
    sort_unless(sorted, a, b);
    out.resize(a.size);
    out.size =
        std::set_difference(a.begin(), a.end(), b.begin(), b.end(), out.begin()) - out.begin();
}

bool tab::select_all_from_id(const id_list& ids, dataset& out) const {
    row_target from;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        out.names.push_back(at->value.first);
        from.push_back(at->value.second.get());
    }
    return select_from_columns(from, ids, out);
}

bool tab::select_from_id(const name_list& names, const id_list& ids, dataset& out) const {
    row_target from;
    return columns_at(names, from) && select_from_columns(from, ids, out);
}

bool tab::select_from_columns(const row_target& from, const id_list& ids, dataset& out) const {
    out.resize(ids.size, from.size);
    for (u64 i = 0; i < ids.size; ++i) out.lines[i].id = ids[i];
    adt::vector<u64> found;
    found.resize(from.size, 0);
    each_stretch(ids, [&](const row_order& rows) {
        for (u64 c = 0; c < from.size; ++c)
            found[c] += from[c]->read_rows(rows, {&out.at(0, c), from.size});
    });
    for (u64 c = 0; c < from.size; ++c) {
        if (found[c] == ids.size || (!misses_rows(*from[c], ids) && ids.size > strict_fetch))
            continue;
        out.resize(0, 0);
        return false;
    }
    return true;
}

bool tab::select_from_id(const xstring& name, const id_list& ids, adt::vector<val>& out) const {
    out = adt::vector<val>();
    out.reserve_exact(ids.size);
    out.resize(ids.size);
    tab_fd* column = column_at(name);
    if (!column) return false;
    u64 found = 0;
    each_stretch(ids, [&](const row_order& rows) {
        found += column->read_rows(rows, {out.data, 1});
    });
    return found == ids.size || (!misses_rows(*column, ids) && ids.size > strict_fetch);
}

// The column lacks some of these rows. If another column has one of them, this column's file is
// damaged.
bool tab::misses_rows(tab_fd& column, const id_list& ids) const {
    val cell;
    for (const u64 id : ids) {
        if (column.read(id, cell)) continue;
        for (auto at = columns.begin(); at; at = columns.next(at)) {
            if (!at->value.second->read(id, cell)) continue;
            column.files().rows->report_damage();
            return true;
        }
    }
    return false;
}

}  // namespace vor::db::disk
