#include "db/sql/wanted_keys.h"

#include "util/threshold.h"

namespace vor::db::sql {

using disk::val_info;

namespace {

util::threshold rows_for_a_search{"rows read in the time of a search", 32, 0};

}  // namespace

// Texts beside dates or times are read as such, and one that can't be fails the join: only a look
// at all rows tells.
bool wanted_keys::suit(const tab& table, const xstring& name) const {
    val_info theirs;
    if (count * rows_for_a_search > table.rows() || !table.vi_of(name, theirs)) return false;
    const val_info mine = set.kind(column);
    return mine.is_string() ? !theirs.is_temporal() : !(mine.is_temporal() && theirs.is_string());
}

// For a key that the type can't hold, as 2.5 among integers, these are rows with another one: they
// are no partners.
adt::vector<val> wanted_keys::values_for(const tab& table, const xstring& name) const {
    val_info type;
    table.vi_of(name, type);
    adt::vector<val> values;
    for (const disk::dataset::row& row : set.lines) {
        val key = val::val_x2val(row.values[column], type);
        if (!key.is_null()) values.push_back(std::move(key));
    }
    sort_values(values);
    return values;
}

void wanted_keys::find_first(const tab& table, const xstring& name, id_list& out) const {
    id_list one;
    for (const val& v : values_for(table, name)) {
        one.resize(0);
        table.find_few(name, {&v, &v}, {.most = 1}, one);
        if (one.size) out.push_back(one[0]);
    }
}

value_list wanted_keys::all(const tab& table, const xstring& name) const {
    return {table, name, values_for(table, name), false};
}

}  // namespace vor::db::sql
