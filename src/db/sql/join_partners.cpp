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

util::threshold rows_for_a_search{"rows read in the time of a search", 12, 0};
constexpr u64 compared_in_a_search = 128;  // rows, of which only the order's columns are read

// A key that the type can't hold, as 2.5 among integers, becomes another value, whose rows the join
// ignores.
adt::vector<val> values_for(const dataset& rows, u64 key, val_info type) {
    adt::vector<val> values;
    for (const dataset::row& row : rows.lines) {
        val value = val::val_x2val(row.values[key], type);
        if (!value.is_null()) values.push_back(std::move(value));
    }
    sort_values(values);
    return values;
}

// If a select has no condition and only orders follow it, only the first row of each key matters.
class first_of_each {
public:
    first_of_each(const node& select, const tab& table, step_list&& steps)
        : select(select), table(table), orders(std::move(steps)) {}

    bool is_enough(const row_scope* outer) {
        if (child(*child(select, r_where), r_where_cond)) return false;
        if (orders.empty()) return true;
        result_columns shown;
        shown.read(*child(select, r_exprs), table, outer);
        for (const step_ptr& next : orders) {
            if (next->does() != effect::order || !shown.add_order(next->part, top)) return false;
            shown.add_named(next->part, shown.names.size, columns);
        }
        orders.back()->wanted = {1};
        return top.by.length != 0;  // empty: a computed column
    }

    // compared: counts the rows that were compared.
    bool find(const xstring& column, const adt::vector<val>& keys, id_list& out, u64& compared) {
        id_list some;
        for (const val& key : keys) {
            some.resize(0);
            if (orders.empty()) {
                table.find_few(column, {&key, &key}, {.most = 1}, some);
            } else {
                all_of having(table);
                having.add(std::make_unique<value_range>(table, column, bounds<val>{&key, &key}));
                order_walk(table, having, top).find(some);
                compared += some.size;
                if (some.size > 1 && !keep_first(some)) return false;
            }
            for (const u64 id : some) out.push_back(id);
        }
        disk_adt::sort_ids(out);
        return true;
    }

private:
    // Keeps the first row in these orders, reading only the columns that they name.
    bool keep_first(id_list& ids) {
        rows.clear();
        const row_source all{.table = &table, .ids = &ids};
        if (!select_exprs(*child(select, r_exprs), all, rows, &columns)) return false;
        for (u64 i = 0; i < ids.size; ++i) rows.row_at(i).id = ids[i];
        for (const step_ptr& next : orders)
            if (!next->run(rows, next->wanted)) return false;
        ids[0] = rows.row_at(0).id;
        ids.size = 1;
        return true;
    }

    const node& select;
    const tab& table;
    step_list orders;
    top_n top{1};
    adt::vector<u64> columns;  // that the orders name
    dataset rows;
};

// Whether a step leaves the same rows of a key if the rows of all other keys are missing, and can't
// be refused at one of those. A group does: if the key isn't among its own, no stored column of
// that name is left, and index_for finds none. columns: before the step, then after it.
bool suits_each_key(const step& next, result_columns& columns) {
    const effect does = next.does();
    const bool looks_at_all =
        does == effect::distinct || does == effect::limit || does == effect::other;
    return !looks_at_all && !is_random(next.part) && next.never_fails(columns) &&
           next.change_columns(columns);
}

}  // namespace

join_partners::join_partners(disk::db& database, const node& clause, const row_scope* outer)
    : select(*child(clause, r_select_one)),
      mine(*child(clause, r_field_name)),
      theirs(next(mine, r_field_name)),
      database(database),
      outer(outer) {}

// The column whose index finds partners faster than reading all rows; without a table if there is
// none. A text compared with dates or times may fail the join, which only reading all rows shows.
result_columns::column join_partners::index_for(const val_info& key) const {
    const tab* table = table_in(database, select);
    result_columns shown;
    if (!table || sought * rows_for_a_search > table->rows() ||
        !shown.read(*child(select, r_exprs), *table, outer))
        return {};
    for (const step_ptr& next : steps_of(database, select, outer))
        if (!suits_each_key(*next, shown)) return {};
    const u64 at = shown.index_of(theirs);
    if (at == dataset::npos) return {};
    const val_info type = shown.columns[at].type();
    return always_compare(key, type) ? shown.columns[at] : result_columns::column();
}

// Finds at least the first partner of each of these rows.
bool join_partners::find(const dataset& rows) {
    const u64 key = column_of(rows.names, mine);
    // A nested select would run each time: the second search takes all rows and is the last.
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
    first_of_each first(select, *by.table, steps_of(database, select, outer));
    if (first.is_enough(outer)) {
        u64 compared = 0;
        if (!first.find(by.stored, values, ids, compared)) return false;
        sought += compared / compared_in_a_search;
    } else {
        all_of having(*by.table);
        having.add(std::make_unique<value_list>(*by.table, by.stored, std::move(values), false));
        if (!select_where(database, *by.table, *child(select, r_where), ids, outer, &having))
            return false;
    }
    if (ids.size > rows.rows()) sought += ids.size - rows.rows();
    return eval_select(database, select, partners, outer, &ids);
}

// Whether the last search found a partner for each of these rows, as it did if they passed a trial.
bool join_partners::has_partners_of(const dataset& rows) const {
    const u64 key = column_of(rows.names, mine);
    adt::vector<u64> places;
    return among && key != dataset::npos && among->kind == rows.kind(key) &&
           among->find(rows, key, places) &&
           std::find(places.begin(), places.end(), dataset::npos) == places.end();
}

bool join_partners::join(dataset& out) {
    if (!are_all && !has_partners_of(out) && !find(out)) return false;
    u64 key, their_key;
    if (!find_column(out, mine, key) || !find_column(partners, theirs, their_key))
        return util::refuse(
            "after on comes a column of the rows before the join, then one of the select in it.\n");
    // If all keys are NULL, or there are no rows, there is no kind, and nothing is found anyway.
    const val_info kind = out.kind(key);
    if (!among || (kind.is_valid() && !(among->kind == kind)))
        among.emplace(partners, their_key, kind);
    return out.join_h(key, *among, partners) ||
           util::refuse("a text to join by can't be read as a date or time.\n");
}

}  // namespace vor::db::sql
