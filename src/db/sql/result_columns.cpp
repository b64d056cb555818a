#include "db/sql/result_columns.h"

#include <algorithm>

#include "db/sql/evaluators.h"
#include "db/sql/literals.h"
#include "db/sql/sure_expr.h"

namespace vor::db::sql {

namespace {

// The type of what is computed for each row alone; not valid for anything else. && and || aren't:
// they end at the first part that decides for all rows together.
disk::val_info type_for_each_row(const node& expr, const type_finder& type_of) {
    const auto is_logic = [](const node& n) {
        return (n.type == r_lgc_or_expr || n.type == r_lgc_and_expr) && !n.single();
    };
    const bool names_columns = any_within(expr, [](const node& n) { return n.type == r_field; });
    return names_columns && !any_within(expr, is_logic) ? sure_type(expr, type_of)
                                                        : disk::val_info();
}

}  // namespace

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
        next.place = columns.size;
        add(name_of_expr(part), next);
    }
    return true;
}

void result_columns::add(const xstring& name, const column& next) {
    names.push_back(name);
    columns.push_back(next);
}

void result_columns::add(const result_columns& partners, bool are_known) {
    if (!are_all) return;  // one that isn't known could have the same name and come first
    are_all = are_known;
    for (u64 c = 0; c < partners.names.size; ++c) {
        add(partners.names[c], partners.columns[c]);
        columns[columns.size - 1].place = columns.size - 1;
    }
}

bool result_columns::follow(const node& step) {
    switch (step.type) {
        case r_group:
            return group(step);
        case r_project:
            return project(step);
        case r_rename:
            return rename(step);
        case r_recompute:
            return recompute(step);
        default:
            return true;
    }
}

bool result_columns::group(const node& group) {
    result_columns left;
    for (const node& key : children(group)) {
        if (key.type != r_field_name) continue;
        const u64 at = index_of(key);
        if (at == dataset::npos) return false;
        left.add(fot_name(key), columns[at]);
    }
    left.add(name_of_expr(*child(group, r_expr)), {});
    *this = std::move(left);
    return true;
}

bool result_columns::project(const node& project) {
    const bool except = has_literal(project, "except");
    adt::vector<u64> named;
    for (const node& name : children(project))
        if (name.type == r_field_name) named.push_back(index_of(name));
    const auto is_named = [&](u64 c) {
        return std::find(named.begin(), named.end(), c) != named.end();
    };
    if (is_named(dataset::npos)) return false;
    result_columns left;
    left.are_all = are_all || !except;
    for (u64 c = 0; c < names.size; ++c)
        if (is_named(c) != except) left.add(names[c], columns[c]);
    *this = std::move(left);
    return true;
}

bool result_columns::rename(const node& rename) {
    const node& from = *child(rename, r_field_name);
    const u64 at = index_of(from);
    if (at == dataset::npos) return false;
    names[at] = fot_name(next(from, r_field_name));
    return true;
}

bool result_columns::recompute(const node& recompute) {
    const auto type_here = [&](const xstring& name) { return type_of(name); };
    for (const node& part : children(recompute)) {
        if (part.type != r_agn_expr) continue;
        const u64 at = index_of(*child(part, r_field_name));
        const disk::val_info type = type_for_each_row(*child(part, r_expr), type_here);
        if (at == dataset::npos || operator_of(part) != disk::col_op::agn || !type.is_valid())
            return false;
        columns[at] = {.computed = type};
    }
    return true;
}

bool result_columns::agree_on(const node& part, const result_columns& there) const {
    const auto stood_together = [&](u64 a, u64 b) {
        return columns[a].place == there.columns[b].place;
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

// One with exactly this name would come before one in brackets.
u64 result_columns::index_of(const node& name) const {
    const u64 at = column_of(names, name);
    return are_all || (at != dataset::npos && names[at] == fot_name(name)) ? at : dataset::npos;
}

void result_columns::add_named(const node& part, u64 count, adt::vector<u64>& out) const {
    for (const node& inner : children(part)) add_named(inner, count, out);
    if (part.type != r_field_name) return;
    const xstring name = fot_name(part);
    for (u64 c = 0; c < count; ++c)
        if (is_called(names[c], name) && std::find(out.begin(), out.end(), c) == out.end())
            out.push_back(c);
}

bool result_columns::add_order(const node& order, first_wanted& first) const {
    const node& first_key = *child(order, r_field_name);
    first.descending = has_literal(order, "desc");
    for (const node& key : children(order)) {
        if (key.type != r_field_name) continue;
        const u64 at = index_of(key);
        if (at == dataset::npos) return false;
        if (&key == &first_key) first.by = columns[at].stored;
        ++first.keys;
    }
    return true;
}

disk::val_info result_columns::type_of(const xstring& name) const {
    const column* known = nullptr;
    for (u64 c = 0; c < columns.size; ++c) {
        if (!is_called(names[c], name)) continue;
        if (known && !(known->type() == columns[c].type())) return {};
        known = &columns[c];
    }
    return known && are_all ? known->type() : disk::val_info();
}

}  // namespace vor::db::sql
