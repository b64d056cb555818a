// Order, positions, groups and joins of result sets. Only project and join_h move values.

#include <algorithm>

#include "algorithm/misc.h"
#include "db/dataset.h"
#include "db/partner_search.h"
#include "db/val_sort.h"

namespace vor::db::disk {

namespace {

using row = dataset::row;

// The key values of all rows, row after row.
adt::vector<const val*> key_cells(const dataset& set, const adt::vector<u64>& keys) {
    adt::vector<const val*> cells;
    cells.reserve_raw(set.rows() * keys.size);
    for (const row& line : set.lines)
        for (const u64 key : keys) cells.push_back(&line.values[key]);
    return cells;
}

}  // namespace

bool dataset::order_by(const adt::vector<u64>& keys, bool descending, u64 count,
                       adt::vector<u64>* ends) {
    for (const u64 key : keys)
        if (key >= cols()) return false;
    const adt::vector<u64> positions =
        sorted(key_cells(*this, keys), rows(), descending, count, ends);
    adt::vector<row> ordered;
    ordered.reserve_exact(positions.size);
    for (const u64 i : positions) ordered.push_back(lines[i]);
    lines.swap(ordered);
    return true;
}

void dataset::shuffle() {
    for (u64 left = rows(); left > 0; --left)
        std::swap(lines[left - 1], lines[algorithm::rnd_bw(0, left - 1)]);
}

void dataset::first_k(u64 k) {
    if (k < rows()) lines.size = k;
}

void dataset::range(u64 from, u64 to) {
    if (from == 0 || to < from || from > rows()) {
        lines.size = 0;
        return;
    }
    to = std::min(to, rows());
    if (from > 1) std::move(lines.data + from - 1, lines.data + to, lines.data);
    lines.size = to - from + 1;
}

void dataset::keep(const adt::vector<u64>& rows) {
    for (u64 i = 0; i < rows.size; ++i) lines[i] = lines[rows[i]];
    lines.size = rows.size;
}

void dataset::group_by(const adt::vector<u64>& keys, adt::vector<u64>& ends) {
    order_by(keys, false, rows(), &ends);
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
    for (u64 i = 0; !empty() && i < cols(); ++i) {
        const val_info mine = kind(i), theirs = other.kind(i);
        if (mine.is_valid() && theirs.is_valid() && !(mine == theirs)) return false;
    }

    lines.reserve_exact(rows() + other.rows());
    for (const row& line : other.lines) lines.push_back(line);
    for (adt::vector<val>& block : other.blocks) blocks.push_back(std::move(block));
    return true;
}

bool dataset::join_h(u64 key, u64 other_key, const dataset& other) {
    return join_h(key, partner_search(other, other_key, kind(key)), other);
}

bool dataset::join_h(u64 key, const partner_search& among, const dataset& other) {
    adt::vector<u64> partners;
    if (!among.find(*this, key, partners)) return false;

    dataset joined;
    joined.resize(rows() - std::count(partners.begin(), partners.end(), npos),
                  cols() + other.cols());
    row* to = joined.lines.begin();
    for (u64 i = 0; i < rows(); ++i) {
        if (partners[i] == npos) continue;
        const cells& partner = other.lines[partners[i]].values;
        to->id = lines[i].id;
        std::copy(partner.begin(), partner.end(),
                  std::move(lines[i].values.begin(), lines[i].values.end(), to->values.begin()));
        ++to;
    }
    joined.names.swap(names);
    for (const xstring& name : other.names) joined.names.push_back(name);
    *this = std::move(joined);
    return true;
}

}  // namespace vor::db::disk
