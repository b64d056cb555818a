// The functions of result sets that only embedding programs use (db/dataset.h).

#include <algorithm>

#include "adt/tools/list.h"
#include "db/dataset.h"

namespace vor::db::disk {

namespace {

using row = dataset::row;
using name_list = adt::vector<xstring>;

// Copies rows, which may lie in several sets, with a range of their columns.
dataset copy_of(const name_list& names, const row* rows, u64 count, u64 first, u64 columns) {
    dataset out;
    for (u64 c = 0; c < columns; ++c) out.names.push_back(names[first + c]);
    out.resize(count, columns);
    for (u64 i = 0; i < count; ++i) {
        out.lines[i].id = rows[i].id;
        std::copy_n(rows[i].values.begin() + first, columns, out.lines[i].values.begin());
    }
    return out;
}

// False when one of the names isn't there.
bool indexes_of(const dataset& set, const name_list& names, adt::vector<u64>& out) {
    for (const xstring& name : names) {
        out.push_back(set.index_of(name));
        if (out[out.size - 1] == dataset::npos) return false;
    }
    return true;
}

// Sets the rows of a to what a set operation of the standard library makes of the rows of both.
template <class Merge>
dataset& merge(dataset& a, const dataset& b, Merge merged) {
    if (a.cols() != b.cols()) return a;
    adt::vector<row> rows;
    rows.reserve_exact(a.rows() + b.rows());
    const row* const end =
        merged(a.lines.begin(), a.lines.end(), b.lines.begin(), b.lines.end(), rows.begin());
    return a = copy_of(a.names, rows.begin(), u64(end - rows.begin()), 0, a.cols());
}

// Replaces the column by the function's result for it.
void apply(bool (*function)(dataset::col&, const adt::vector<dataset::col>&), dataset::col& to) {
    adt::vector<dataset::col> args;
    args.push_back(std::exchange(to, dataset::col()));
    function(to, args);
}

}  // namespace

// ---- rows

bool row::operator==(const row& b) const {
    return id == b.id;
}

bool row::operator<(const row& b) const {
    return id < b.id;
}

bool row::operator>(const row& b) const {
    return id > b.id;
}

i32 row::lex_compare(const row& b, const adt::vector<u64>& columns) const {
    for (const u64 c : columns) {
        const i64 order = adt::order<val>::cmp(values[c], b.values[c]);
        if (order) return order < 0 ? -1 : 1;
    }
    return 0;
}

void row::expand(const row& b, adt::vector<val>& memory) {
    adt::vector<val> both;
    both.reserve_exact(values.size + b.values.size);
    for (const cells* from : {&std::as_const(values), &b.values})
        for (const val& v : *from) both.push_back(v);
    memory.swap(both);
    values = {memory.data, memory.size};
}

// ---- positions

void dataset::reverse() {
    std::reverse(lines.begin(), lines.end());
}

void dataset::last_k(u64 k) {
    if (k < rows()) range(rows() - k + 1, rows());
}

void dataset::nth(u64 n) {
    range(n, n);
}

// ---- columns

void dataset::col::sort_by_val() {
    apply(eval_fn_sort, *this);
}

void dataset::col::unique_val() {
    apply(eval_fn_unique, *this);
}

void dataset::col::all_cases_str(const xstring_view& text, adt::list_v1<xstring>& out) {
    if (text.length > 255) return;
    col cases;
    cases.add(no_row, val::fs_from_str(text));
    apply(eval_fn_all_case, cases);
    for (const val& v : cases.values) out.push_back(xstring(v.text()));
}

bool dataset::exists(const xstring_view& name) const {
    return index_of(name) != npos;
}

bool dataset::rename(const xstring_view& from, const xstring& to) {
    const u64 column = index_of(from);
    if (column != npos) names[column] = to;
    return column != npos;
}

bool dataset::col_at(u64 column, col& out) const {
    if (column >= cols()) return false;
    out.resize(rows());
    for (u64 i = 0; i < rows(); ++i) {
        out.ids[i] = lines[i].id;
        out.values[i] = lines[i].values[column];
    }
    return true;
}

bool dataset::col_at(const xstring_view& name, col& out) const {
    return col_at(index_of(name), out);
}

// ---- columns by their names

bool dataset::order_by(const name_list& keys) {
    adt::vector<u64> columns;
    return indexes_of(*this, keys, columns) && order_by(columns);
}

bool dataset::unqiue_by(const name_list& keys) {
    adt::vector<u64> columns;
    return indexes_of(*this, keys, columns) && unqiue_by(columns);
}

bool dataset::unqiue_by(const adt::vector<u64>& keys) {
    adt::vector<u64> ends;
    if (!order_by(keys, false, rows(), &ends)) return false;
    for (u64 i = 1; i < ends.size; ++i) lines[i] = lines[ends[i - 1]];
    lines.size = ends.size;
    return true;
}

bool dataset::unqiue_by(u64 key) {
    adt::vector<u64> columns;
    columns.push_back(key);
    return unqiue_by(columns);
}

bool dataset::project(const name_list& listed, bool except) {
    adt::vector<u64> columns;
    if (!indexes_of(*this, listed, columns)) return false;
    project(columns, except);
    return true;
}

bool dataset::group_by(const name_list& keys, adt::vector<dataset>& groups) {
    adt::vector<u64> columns, ends;
    if (empty()) return true;
    if (!indexes_of(*this, keys, columns)) return false;
    group_by(columns, ends);
    u64 from = 0;
    for (const u64 end : ends) {
        groups.push_back(copy_of(names, &lines[from], end - from, 0, cols()));
        from = end;
    }
    return true;
}

bool dataset::join_h(const xstring_view& key, const xstring_view& other_key, const dataset& other) {
    const u64 column = index_of(key), other_column = other.index_of(other_key);
    if (column == npos || other_column == npos) return false;
    if (&other == this) return join_h(column, other_column, dataset(other));  // it moves its values
    return join_h(column, other_column, other);
}

// ---- sets of rows

dataset& dataset::set_or(const dataset& b) {
    return merge(*this, b, [](auto... rows) { return std::set_union(rows...); });
}

dataset& dataset::set_and(const dataset& b) {
    return merge(*this, b, [](row* a, row* a_end, const row* b, const row* b_end, row* out) {
        return std::set_intersection(b, b_end, a, a_end, out);  // takes the rows of b
    });
}

dataset& dataset::set_com(const dataset& b) {
    return merge(*this, b, [](auto... rows) { return std::set_difference(rows...); });
}

dataset& dataset::set_syd(const dataset& b) {
    return merge(*this, b, [](auto... rows) { return std::set_symmetric_difference(rows...); });
}

bool dataset::operator==(const dataset& b) const {
    return std::equal(lines.begin(), lines.end(), b.lines.begin(), b.lines.end());
}

void dataset::sub(u64 row_0, u64 row_1, u64 col_0, u64 col_1, dataset& out) const {
    const u64 count = row_0 <= row_1 ? row_1 - row_0 + 1 : 0;
    const u64 columns = col_0 <= col_1 ? col_1 - col_0 + 1 : 0;
    out = copy_of(names, lines.begin() + row_0, count, col_0, columns);
}

}  // namespace vor::db::disk
