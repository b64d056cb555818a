#include "db/sql/join_partners.h"

#include <algorithm>

#include "db/sql/condition.h"
#include "db/sql/evaluators.h"
#include "db/sql/order_walk.h"
#include "db/sql/steps.h"
#include "db/sql/sure_expr.h"
#include "disk_adt/row_set.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::bounds;
using disk::val_info;

namespace {

util::threshold rows_for_a_search{"rows read in the time of a search", 32, 0};

// For a key that the type can't hold, as 2.5 among integers, these are rows with another one: they
// are no partners.
adt::vector<val> values_for(const dataset& rows, u64 key, val_info type) {
    adt::vector<val> values;
    for (const dataset::row& row : rows.lines) {
        val value = val::val_x2val(row.values[key], type);
        if (!value.is_null()) values.push_back(std::move(value));
    }
    sort_values(values);
    return values;
}

// Of the rows with each of these values the first one; perhaps with some more, if there is an
// order.
void find_first_ones(const result_columns::column& by, const adt::vector<val>& values,
                     first_wanted& first, id_list& out) {
    id_list some;
    for (const val& v : values) {
        some.resize(0);
        if (first.by.length) {
            all_of having(*by.table);
            having.add(std::make_unique<value_range>(*by.table, by.stored, bounds<val>{&v, &v}));
            order_walk(*by.table, having, first).find(some);
        } else {
            by.table->find_few(by.stored, {&v, &v}, {.most = 1}, some);
        }
        for (const u64 id : some) out.push_back(id);
    }
    disk_adt::sort_ids(out);
}

// Whether a step leaves the rows of each key as it would without all others, and can't be refused
// at one of them. columns: what stands in front of it; then what it leaves.
bool suits_each_key(const node& step, result_columns& columns) {
    const auto type_here = [&](const xstring& name) { return columns.type_of(name); };
    const node* expr = child(step, r_expr);
    switch (step.type) {
        case r_order:
            return !is_random(step);
        case r_line_inner_expr:
            return never_fails(*expr, type_here);
        case r_group:  // its keys are stored columns still
            return is_sure_total(*expr, type_here) && columns.follow(step);
        case r_project:
        case r_rename:
        case r_recompute:
            return columns.follow(step);
        default:
            return false;
    }
}

}  // namespace

join_partners::join_partners(disk::db& database, const node& clause, const row_scope* outer)
    : database(database),
      outer(outer),
      select(*child(clause, r_select_one)),
      mine(*child(clause, r_field_name)),
      theirs(next(mine, r_field_name)) {}

// The column whose index finds partners sooner than a look at all rows; without a table: none.
// Texts beside dates or times are read as such, and one that can't be fails the join: only all rows
// tell.
result_columns::column join_partners::index_for(const val_info& key) const {
    const tab* table = table_in(database, select);
    result_columns shown;
    if (!table || sought * rows_for_a_search > table->rows() ||
        !shown.read(*child(select, r_exprs), *table, outer))
        return {};
    for (const step& next : steps_of(database, select, outer))
        if (!suits_each_key(next.part, shown)) return {};
    const u64 at = shown.index_of(theirs);
    if (at == dataset::npos) return {};
    const val_info type = shown.columns[at].type();
    const bool suits =
        key.is_string() ? !type.is_temporal() : !(key.is_temporal() && type.is_string());
    return suits ? shown.columns[at] : result_columns::column();
}

// At least the first partner of each of these rows.
bool join_partners::find(const dataset& rows) {
    const u64 key = column_of(rows.names, mine);
    // A select in the condition would run each time: the second time is the last one.
    const bool ends =
        sought && any_within(select, [](const node& n) { return n.type == r_select; });
    sought += rows.rows();
    among.reset();
    partners.clear();
    result_columns::column by;
    if (key != dataset::npos && !ends) by = index_for(rows.kind(key));
    are_all = !by.table;
    if (are_all) return eval_select(database, select, partners, outer);

    adt::vector<val> values = values_for(rows, key, by.type());
    id_list ids;
    if (first_wanted first{1}; wants_first_ones(*by.table, first)) {
        find_first_ones(by, values, first, ids);
    } else {
        value_list having(*by.table, by.stored, std::move(values), false);
        if (!select_where(database, *by.table, *child(select, r_where), ids, outer, nullptr,
                          &having))
            return false;
    }
    if (ids.size > rows.rows()) sought += ids.size - rows.rows();
    return eval_select(database, select, partners, outer, &ids);
}

// Whether the other select has no condition, and nothing but orders behind it: no row matters but
// the first one of each key in the last of them.
bool join_partners::wants_first_ones(const tab& table, first_wanted& out) const {
    if (child(*child(select, r_where), r_where_cond)) return false;
    if (!child(select, r_dataset_post)) return true;
    result_columns shown;
    shown.read(*child(select, r_exprs), table, outer);
    for (const step& next : steps_of(database, select, outer))
        if (next.part.type != r_order || !shown.add_order(next.part, out)) return false;
    return out.by.length != 0;  // none: it is a computed column
}

// Whether the last search found a partner for each of these rows: it did for those that passed a
// trial.
bool join_partners::are_known(const dataset& rows) const {
    const u64 key = column_of(rows.names, mine);
    adt::vector<u64> places;
    return among && key != dataset::npos && among->kind == rows.kind(key) &&
           among->find(rows, key, places) &&
           std::find(places.begin(), places.end(), dataset::npos) == places.end();
}

bool join_partners::join(dataset& out) {
    if (!are_all && !are_known(out) && !find(out)) return false;
    u64 key, their_key;
    if (!find_column(out, mine, key) || !find_column(partners, theirs, their_key))
        return util::refuse("behind on, the first name belongs to the rows in front.\n");
    // Rows without a key, or no rows, have no kind and find nothing anyway.
    const val_info kind = out.kind(key);
    if (!among || (kind.is_valid() && !(among->kind == kind)))
        among.emplace(partners, their_key, kind);
    return out.join_h(key, *among, partners) || util::refuse("a text that is no date or time.\n");
}

}  // namespace vor::db::sql
