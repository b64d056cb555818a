#include "db/sql/result_columns.h"

#include <algorithm>

#include "db/sql/literals.h"
#include "db/sql/where.h"

namespace vor::db::sql {

const node* stored_column(const node& expr, const row_source& rows) {
    const node* name = column_in(*expr.first(), rows);
    return name && !(fot_name(*name) == disk::row_id_name) ? name : nullptr;
}

disk::val_info result_columns::column::type() const {
    return table ? types_in(*table)(stored) : computed;
}

bool result_columns::read(const node& exprs, const disk::tab& table, const row_scope* outer) {
    if (exprs.first()->type == r_all_expr) {
        table.fields_name(names);
        columns.reserve_exact(names.size);
        for (const xstring& name : names) columns.push_back({&table, name, {}, columns.size});
        return true;
    }
    const row_source rows{.table = &table, .scope = outer};
    for (const node& part : children(exprs)) {
        if (part.type != r_expr) continue;
        const node* name = stored_column(part, rows);
        column next;
        if (name)
            next = {&table, fot_name(*name)};
        else if (!outer)
            next.computed = type_for_each_row(part, types_in(table));
        if (!name && !next.computed.is_valid()) return false;
        next.origin = columns.size;
        add(name_of_expr(part), next);
    }
    return true;
}

void result_columns::add(const xstring& name, const column& next) {
    names.push_back(name);
    columns.push_back(next);
}

void result_columns::join(const result_columns& partners, const join_keys& keys) {
    joins.push_back(keys);
    if (!are_all) return;  // one that isn't known could have the same name and come first
    are_all = partners.are_all;
    for (u64 c = 0; c < partners.names.size; ++c) {
        column next = partners.columns[c];
        next.origin = columns.size;
        next.source = joins.size();
        add(partners.names[c], next);
    }
}

bool result_columns::agree_on(const node& part, const result_columns& there) const {
    const auto stood_together = [&](u64 a, u64 b) {
        return columns[a].origin == there.columns[b].origin;
    };
    const auto means_other = [&](const node& name) {
        if (name.type != r_field_name) return false;
        adt::vector<u64> mine, theirs;
        add_named(name, names.size, mine);
        there.add_named(name, there.names.size, theirs);
        return !std::equal(mine.begin(), mine.end(), theirs.begin(), theirs.end(), stood_together);
    };
    return are_all && !any_within(part, means_other);
}

// A column with exactly this name would take precedence over one in brackets.
u64 result_columns::index_of(const node& name) const {
    const u64 at = column_of(names, name);
    return are_all || (at != dataset::npos && names[at] == fot_name(name)) ? at : dataset::npos;
}

u64 result_columns::stored_in(const node& part) const {
    adt::vector<u64> named;
    if (only(part, r_field_name)) add_named(part, names.size, named);
    return named.size == 1 && columns[named[0]].table ? named[0] : dataset::npos;
}

void result_columns::add_named(const node& part, u64 count, adt::vector<u64>& out) const {
    for (const node& inner : children(part)) add_named(inner, count, out);
    if (part.type != r_field_name) return;
    const xstring name = fot_name(part);
    for (u64 c = 0; c < count; ++c)
        if (is_called(names[c], name) && std::find(out.begin(), out.end(), c) == out.end())
            out.push_back(c);
}

bool result_columns::add_order(const node& order, top_n& top) const {
    const node& first_key = *child(order, r_field_name);
    top.descending = has_literal(order, "desc");
    for (const node& key : children(order)) {
        if (key.type != r_field_name) continue;
        const u64 at = index_of(key);
        if (at == dataset::npos) return false;
        if (&key == &first_key) top.by = columns[at].stored;
        ++top.keys;
    }
    return true;
}

disk::val_info result_columns::type_of(const xstring& name) const {
    const column* found = nullptr;
    for (u64 c = 0; c < columns.size; ++c) {
        if (!is_called(names[c], name)) continue;
        if (found && !(found->type() == columns[c].type())) return {};
        found = &columns[c];
    }
    return found && are_all ? found->type() : disk::val_info();
}

}  // namespace vor::db::sql
