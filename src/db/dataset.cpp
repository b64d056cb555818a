#include "db/dataset.h"

#include <algorithm>

#include "util/process.h"

namespace vor::db::disk {

// --- rows ---

bool dataset::row::val_all_eq(const row& other) const {
    if (values.size != other.values.size) return false;
    for (u64 i = 0; i < values.size; ++i)
        if (!(values[i] == other.values[i])) return false;
    return true;
}

// --- columns ---

void dataset::col::resize(u64 n) {
    for (u64 i = values.size; i < n && i < values.capacity; ++i) values[i] = val();
    ids.reserve_exact(n);
    values.reserve_exact(n);
    ids.size = values.size = n;
}

void dataset::col::add(u64 id, val value) {
    ids.push_back(id);
    values.push_back(std::move(value));
}

const val& dataset::col::last_value() const {
    static const val null;
    return values.size ? values[values.size - 1] : null;
}

val_info dataset::col::kind() const {
    for (const val& v : values)
        if (!v.is_null()) return v.info();
    return {};
}

u64 dataset::col::id_at(u64 i) const {
    if (ids.size == 0) return no_row;
    return ids[i < ids.size ? i : ids.size - 1];
}

// --- the set ---

dataset::dataset(const dataset& b) : names(b.names) {
    resize(b.rows(), b.empty() ? 0 : b.lines[0].values.size);
    for (u64 i = 0; i < rows(); ++i) {
        lines[i].id = b.lines[i].id;
        std::copy(b.lines[i].values.begin(), b.lines[i].values.end(), lines[i].values.begin());
    }
}

dataset& dataset::operator=(dataset b) noexcept {
    lines.swap(b.lines);
    names.swap(b.names);
    blocks.swap(b.blocks);
    return *this;
}

void dataset::clear() {
    u64 cells = 0;
    for (const adt::vector<val>& block : blocks) cells += block.capacity;
    if (cells * sizeof(val) > util::usable_memory() / 256) {
        *this = dataset();
        util::trim_memory();
    }
    lines.size = names.size = 0;
}

void dataset::resize(u64 rows, u64 cols) {
    if (blocks.size != 1 || blocks[0].capacity < rows * cols) {
        blocks = adt::vector<adt::vector<val>>();
        blocks.reserve_exact(1);
        blocks.size = 1;
        blocks[0].reserve_exact(rows * cols);
    } else {
        std::fill_n(blocks[0].data, rows * cols, val());
    }
    lines.reserve_exact(rows);
    lines.size = rows;
    val* at = blocks[0].data;
    for (row& line : lines) {
        line.values = {at, cols};
        at += cols;
    }
}

val_info dataset::kind(u64 col) const {
    for (const row& line : lines)
        if (!line.values[col].is_null()) return line.values[col].info();
    return {};
}

u64 dataset::index_of(const xstring_view& name) const {
    for (u64 i = 0; i < names.size; ++i)
        if (names[i] == name) return i;
    return npos;
}

}  // namespace vor::db::disk
