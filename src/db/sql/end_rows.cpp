#include "db/sql/end_rows.h"

#include <algorithm>

#include "db/sql/condition.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/race.h"
#include "db/sql/result_columns.h"
#include "db/sql/sure_expr.h"

namespace vor::db::sql {

namespace {

// Among floats at an end of an order, NaN hides the others, and 0 and -0 are equal: which one is
// shown depends on all rows.
bool are_unclear(const tab& table, const xstring& column, const id_list& ids) {
    adt::vector<val> cells;
    if (!types_in(table)(column).is_float()) return false;
    return !table.select_from_id(column, ids, cells) ||
           std::any_of(cells.begin(), cells.end(), [](const val& v) {
               const double number(val::val_x2dbl(v, false));
               return !(number < 0 || number > 0);
           });
}

}  // namespace

bool end_rows::find(const step_list& steps, id_list& out) {
    const bool are_enough = add_groups(steps) || (add_extremes(exprs) && orders.size);
    return are_enough && !runs_once(where) && (groups ? find_groups(out) : find_extremes(out));
}

// False when an expression takes anything but max and min from the rows.
bool end_rows::add_extremes(const node& part) {
    if (part.type == r_field) return false;
    if (part.type != r_fn_expr) {
        for (const node& inner : children(part))
            if (!add_extremes(inner)) return false;
        return true;
    }
    const xstring_view fn = part.first()->text();
    const node* list = child(part, r_arg_lst);
    const node* column = list ? column_in(*list, {.table = &table}) : nullptr;
    if (!column || !(fn == "max" || fn == "min")) return false;
    orders.push_back({.count = 1, .by = fot_name(*column), .descending = fn == "max"});
    return !(orders[orders.size - 1].by == disk::row_id_name);
}

// Groups come in the order of their keys; an order after them may begin with any key.
bool end_rows::add_groups(const step_list& steps) {
    if (steps.empty() || steps.front()->does() != effect::group) return false;
    const step& group = *steps.front();
    const auto second = std::next(steps.begin());
    const bool has_order = second != steps.end() && (*second)->does() == effect::order;
    const step& last = has_order ? **second : group;
    if (last.wanted.most > table.rows() || is_random(last.part)) return false;

    result_columns shown;
    top_n order;
    if (!shown.read(exprs, table, nullptr) || !group.never_fails(shown) ||
        !group.change_columns(shown) || !shown.add_order(last.part, order) || !order.by.length)
        return false;
    order.descending = order.descending != last.wanted.from_end;
    orders.push_back(order);
    groups = last.wanted.most;
    return true;
}

bool end_rows::find_extremes(id_list& out) const {
    id_list all;
    for (const top_n& top : orders) {
        id_list ids, both;
        bool got_all;
        if (!select_where(database, table, where, ids, nullptr, nullptr, top, &got_all))
            return false;
        if (got_all) return out.swap(ids), true;
        if (are_unclear(table, top.by, ids)) return false;
        tab::id_or(all, ids, both, false);
        all.swap(both);
    }
    out.swap(all);
    return true;
}

// The rows of a value are complete once rows of another value follow.
bool end_rows::find_groups(id_list& out) const {
    for (race_rounds few(table); few; few.next()) {
        top_n top = orders[0];
        id_list ids;
        bool got_all;
        adt::vector<val> values;
        top.count = few.rows;
        if (!select_where(database, table, where, ids, nullptr, nullptr, top, &got_all))
            return false;
        if (!got_all && !table.select_from_id(top.by, ids, values)) break;
        sort_values(values);
        if (got_all || values.size > groups) return out.swap(ids), true;
    }
    return false;
}

}  // namespace vor::db::sql
