#include "db/dataset.h"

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
    ids.reserve_exact(n);
    values.reserve_exact(n);
    ids.size = values.size = n;
}

void dataset::col::add(u64 id, val value) {
    ids.push_back(id);
    values.push_back(std::move(value));
}

const val& dataset::col::val_at(u64 i) const {
    if (values.size) return values[i < values.size ? i : values.size - 1];
    static const val null;
    return null;
}

u64 dataset::col::id_at(u64 i) const {
    if (ids.size == 0) return no_row;
    return ids[i < ids.size ? i : ids.size - 1];
}

// --- the set ---

void dataset::clear() {
    constexpr u64 most_kept = 1ul << 18;
    if (lines.capacity > most_kept) {
        lines = adt::vector<row>();
        util::trim_memory();
    }
    lines.size = names.size = 0;
}

void dataset::resize(u64 rows, u64 cols) {
    lines.reserve_exact(rows);
    lines.size = rows;
    for (row& line : lines) {
        line.values.reserve_exact(cols);
        line.values.size = cols;
    }
}

u64 dataset::index_of(const xstring_view& name) const {
    for (u64 i = 0; i < names.size; ++i)
        if (names[i] == name) return i;
    return npos;
}

}  // namespace vor::db::disk
