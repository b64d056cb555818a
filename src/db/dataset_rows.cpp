// Order, positions, groups and joins of result sets. Rows are moved, never copied, unless both
// sets keep them.

#include <algorithm>

#include "algorithm/misc.h"
#include "db/dataset.h"
#include "db/val_sort.h"

namespace vor::db::disk {

namespace {

using row = dataset::row;

bool same_key(const row& a, const row& b, const adt::vector<u64>& keys) {
    for (const u64 key : keys)
        if (adt::order<val>::cmp(a.values[key], b.values[key]) != 0) return false;
    return true;
}

// Keeps n rows from a position on.
void keep(adt::vector<row>& lines, u64 from, u64 n) {
    if (from) std::move(lines.data + from, lines.data + from + n, lines.data);
    lines.size = n;
}

// Row i becomes the one that stood at positions[i]. In place: a second array of rows costs more
// than the moves.
void permute(adt::vector<row>& lines, adt::vector<u64> positions) {
    for (u64 start = 0; start < lines.size; ++start) {
        if (positions[start] == start) continue;
        row first = std::move(lines[start]);
        u64 to = start;
        while (positions[to] != start) {
            const u64 from = std::exchange(positions[to], to);
            lines[to] = std::move(lines[from]);
            to = from;
        }
        positions[to] = to;
        lines[to] = std::move(first);
    }
}

}  // namespace

bool dataset::order_by(const adt::vector<xstring>& keys) {
    adt::vector<u64> indexes;
    return cols() > 0 && indexes_of(keys, indexes) && order_by(indexes);
}

bool dataset::order_by(const adt::vector<u64>& keys) {
    for (const u64 key : keys)
        if (key >= cols()) return false;

    adt::vector<const val*> cells;
    cells.reserve_exact(rows() * keys.size);
    for (const row& line : lines)
        for (const u64 key : keys) cells.push_back(&line.values[key]);
    permute(lines, ascending(cells, rows()));
    return true;
}

void dataset::reverse() {
    std::reverse(lines.begin(), lines.end());
}

void dataset::shuffle() {
    for (u64 left = rows(); left > 0; --left)
        std::swap(lines[left - 1], lines[algorithm::rnd_bw(0, left - 1)]);
}

void dataset::first_k(u64 k) {
    if (k < rows()) lines.size = k;
}

void dataset::last_k(u64 k) {
    if (k < rows()) keep(lines, rows() - k, k);
}

void dataset::nth(u64 n) {
    range(n, n);
}

void dataset::range(u64 from, u64 to) {
    if (from == 0 || to < from || from > rows()) {
        lines.size = 0;
        return;
    }
    keep(lines, from - 1, std::min(to, rows()) - from + 1);
}

bool dataset::unqiue_by(const adt::vector<xstring>& keys) {
    adt::vector<u64> indexes;
    return cols() > 0 && indexes_of(keys, indexes) && unqiue_by(indexes);
}

bool dataset::unqiue_by(const adt::vector<u64>& keys) {
    if (!order_by(keys)) return false;
    if (rows() < 2) return true;
    u64 kept = 1;
    for (u64 i = 1; i < rows(); ++i) {
        if (same_key(lines[kept - 1], lines[i], keys)) continue;
        if (kept != i) std::swap(lines[kept], lines[i]);
        ++kept;
    }
    lines.size = kept;
    return true;
}

bool dataset::project(const adt::vector<xstring>& columns, bool except) {
    adt::vector<u64> listed;
    if (cols() == 0 || !indexes_of(columns, listed)) return false;

    adt::vector<u64> kept;
    for (u64 i = 0; i < cols(); ++i)
        if ((std::find(listed.begin(), listed.end(), i) != listed.end()) != except)
            kept.push_back(i);

    // The kept columns move to the front, in ascending order, so none is overwritten.
    for (u64 i = 0; i < kept.size; ++i) {
        if (kept[i] == i) continue;
        std::swap(names[i], names[kept[i]]);
        for (row& line : lines) std::swap(line.values[i], line.values[kept[i]]);
    }
    names.size = kept.size;
    for (row& line : lines) line.values.size = kept.size;
    return true;
}

bool dataset::group_by(const adt::vector<xstring>& keys, adt::vector<u64>& ends) {
    if (empty()) return true;
    adt::vector<u64> indexes;
    if (!indexes_of(keys, indexes) || !order_by(indexes)) return false;
    for (u64 i = 1; i < rows(); ++i)
        if (!same_key(lines[i - 1], lines[i], indexes)) ends.push_back(i);
    ends.push_back(rows());
    return true;
}

bool dataset::join_v(dataset other) {
    if (cols() != other.cols()) return false;
    if (other.empty()) return true;
    for (u64 i = 0; !empty() && i < cols(); ++i)
        if (!(lines[0].values[i].info() == other.lines[0].values[i].info())) return false;

    if (empty()) {
        lines.swap(other.lines);
        return true;
    }
    lines.reserve_exact(rows() + other.rows());
    for (row& line : other.lines) lines.push_back(std::move(line));
    return true;
}

bool dataset::join_h(const xstring_view& f1, const xstring_view& f2, const dataset& other) {
    const u64 mine = index_of(f1), theirs = other.index_of(f2);
    if (mine == npos || theirs == npos) return false;

    // Both sides by key, side by side. Equal keys stand in reverse: the first row ends its run.
    const auto key_cells = [](const dataset& set, u64 key) {
        adt::vector<const val*> cells;
        cells.reserve_exact(set.rows());
        for (const row& line : set.lines) cells.push_back(&line.values[key]);
        return cells;
    };
    const adt::vector<const val*> left = key_cells(*this, mine), right = key_cells(other, theirs);
    const adt::vector<u64> right_order = ascending(right, right.size);
    adt::vector<u64> partners;
    partners.resize(left.size);
    u64 at = 0;
    for (const u64 i : ascending(left, left.size)) {
        const auto compare = [&](u64 n) {
            return adt::order<val>::cmp(*right[right_order[n]], *left[i]);
        };
        while (at + 1 < right.size && compare(at + 1) <= 0) ++at;
        const bool found = at < right.size && !left[i]->is_null() && compare(at) == 0;
        partners[i] = found ? right_order[at] : npos;
    }

    u64 kept = 0;
    for (u64 i = 0; i < rows(); ++i) {
        if (partners[i] == npos) continue;
        lines[i].expand(other.lines[partners[i]]);
        if (kept != i) std::swap(lines[kept], lines[i]);
        ++kept;
    }
    lines.size = kept;
    for (const xstring& name : other.names) names.push_back(name);
    return true;
}

}  // namespace vor::db::disk
