#include "db/dataset.h"

namespace vor::db::disk {

// --- rows ---

void dataset::row::expand(const row& other) {
    const u64 from = values.size;
    values.reserve_exact(from + other.values.size);
    values.size += other.values.size;
    for (u64 i = 0; i < other.values.size; ++i) values[from + i] = other.values[i];
}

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

bool dataset::indexes_of(const adt::vector<xstring>& wanted, adt::vector<u64>& out) const {
    for (const xstring& name : wanted) {
        const u64 index = index_of(name);
        if (index == npos) return false;
        out.push_back(index);
    }
    return true;
}

bool dataset::rename(const xstring_view& from, const xstring& to) {
    const u64 index = index_of(from);
    if (index == npos) return false;
    names[index] = to;
    return true;
}

bool dataset::col_at(const xstring_view& name, col& out) const {
    return col_at(index_of(name), out);
}

bool dataset::col_at(u64 index, col& out) const {
    if (index >= cols()) return false;
    out.resize(rows());
    for (u64 i = 0; i < rows(); ++i) {
        out.ids[i] = lines[i].id;
        out.values[i] = lines[i].values[index];
    }
    return true;
}

}  // namespace vor::db::disk
