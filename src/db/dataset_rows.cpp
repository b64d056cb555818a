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

// The key values of all rows, one row's behind the other's.
adt::vector<const val*> key_cells(const dataset& set, const adt::vector<u64>& keys) {
    adt::vector<const val*> cells;
    cells.reserve_exact(set.rows() * keys.size);
    for (const row& line : set.lines)
        for (const u64 key : keys) cells.push_back(&line.values[key]);
    return cells;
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

void extend(row& line, const row& by) {
    const u64 from = line.values.size;
    line.values.reserve_exact(from + by.values.size);
    line.values.size += by.values.size;
    for (u64 i = 0; i < by.values.size; ++i) line.values[from + i] = by.values[i];
}

}  // namespace

void dataset::order_by(const adt::vector<u64>& keys) {
    permute(lines, ascending(key_cells(*this, keys), rows()));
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

void dataset::group_by(const adt::vector<u64>& keys, adt::vector<u64>& ends) {
    order_by(keys);
    for (u64 i = 1; i < rows(); ++i)
        if (!same_key(lines[i - 1], lines[i], keys)) ends.push_back(i);
    if (!empty()) ends.push_back(rows());
}

void dataset::unqiue_by(const adt::vector<u64>& keys) {
    adt::vector<u64> ends;
    group_by(keys, ends);
    for (u64 i = 1; i < ends.size; ++i) std::swap(lines[i], lines[ends[i - 1]]);
    lines.size = ends.size;
}

void dataset::project(const adt::vector<u64>& columns, bool except) {
    u64 kept = 0;
    for (u64 i = 0; i < cols(); ++i) {
        if ((std::find(columns.begin(), columns.end(), i) != columns.end()) == except) continue;
        if (kept != i) {
            std::swap(names[kept], names[i]);
            for (row& line : lines) std::swap(line.values[kept], line.values[i]);
        }
        ++kept;
    }
    names.size = kept;
    for (row& line : lines) line.values.size = kept;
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

void dataset::join_h(u64 key, u64 other_key, const dataset& other) {
    adt::vector<u64> keys;
    keys.push_back(key);
    const adt::vector<const val*> left = key_cells(*this, keys);
    keys[0] = other_key;
    const adt::vector<const val*> right = key_cells(other, keys);

    // Both sides in ascending order, side by side. Of equal rows the first stands last.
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
        extend(lines[i], other.lines[partners[i]]);
        if (kept != i) std::swap(lines[kept], lines[i]);
        ++kept;
    }
    lines.size = kept;
    for (const xstring& name : other.names) names.push_back(name);
}

}  // namespace vor::db::disk
