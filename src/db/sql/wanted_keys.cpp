#include "db/sql/wanted_keys.h"

#include <algorithm>

#include "db/key_table.h"

namespace vor::db::sql {

using disk::id_list;
using disk::tab;
using disk::val;
using disk::xstring;

bool wanted_keys::suit(const tab& table, const xstring& name) const {
    disk::val_info theirs;
    if (!are_few(set.rows(), table) || !table.vi_of(name, theirs)) return false;
    // All texts beside dates or times are read, and one that is none fails the join.
    const disk::val_info mine = set.kind(column);
    return !(mine.is_string() && theirs.is_temporal()) &&
           !(mine.is_temporal() && theirs.is_string());
}

// Hands out the ids of the rows that have a key, in their order.
void wanted_keys::each(const tab& table, const xstring& name, auto use) const {
    disk::val_info type;
    table.vi_of(name, type);
    disk::key_table known(1);
    for (u64 i = 0; i < set.rows(); ++i) {
        const val& key = set.row_at(i).values[column];
        if (key.is_null() || known.find_or_add(&key, i) != disk::key_table::none) continue;
        const val held = val::val_x2val(key, type);
        // A date is the midnight of a datetime, and 300 is no u08.
        const val back = type.is_temporal() ? val::val_x2val(held, key.info()) : held;
        if (held.is_null() || adt::order<val>::cmp(back, key) != 0) continue;
        id_list found;
        if (table.find_id(name, disk::op_type::eq, held, {}, found)) use(found);
    }
}

void wanted_keys::find(const tab& table, const xstring& name, id_list& out) const {
    each(table, name, [&](const id_list& found) { out.push_back(found[0]); });
}

void wanted_keys::keep(const tab& table, const xstring& name, id_list& ids) const {
    if (are_few(ids.size, table)) return;
    id_list having;
    each(table, name, [&](const id_list& found) {
        for (const u64 id : found) having.push_back(id);
    });
    std::sort(having.begin(), having.end());
    const auto lacks = [&](u64 id) {
        return !std::binary_search(having.begin(), having.end(), id);
    };
    ids.size = std::remove_if(ids.begin(), ids.end(), lacks) - ids.begin();
}

}  // namespace vor::db::sql
