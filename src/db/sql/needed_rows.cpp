#include "db/sql/needed_rows.h"

#include <algorithm>

#include "db/sql/end_rows.h"
#include "db/sql/literals.h"
#include "db/sql/narrowing.h"
#include "db/sql/trial.h"
#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::val;

namespace {

util::threshold far_page{"rows in front of a page that aren't read whole", 256, 1};

// Leaves those of a "first 10", "last 10", "nth 5" or "range 5 8".
void keep_places(const node& range, id_list& ids) {
    const auto [from, to] = places_of(range, ids.size);
    std::copy(ids.begin() + from, ids.begin() + to, ids.begin());
    ids.resize(to - from);
}

// Of a range right behind the select.
bool find_places(disk::db& database, const tab& table, const node& where, const row_scope* outer,
                 const node& range, id_list& out) {
    if (!child(where, r_where_cond)) {
        const auto [from, to] = places_of(range, table.rows());
        table.find_range_id(disk::op_type::range, val(from + 1), val(to), out);
        return true;
    }
    const auto [most, from_end] = needed_by(range);
    first_wanted first{.count = most, .descending = from_end};
    if (!select_where(database, table, where, out, outer, &first)) return false;
    keep_places(range, out);
    return true;
}

// An index has equal values side by side and the first row of each in front, so leaps from value to
// value find what "all_each on distinct" leaves of a whole table. Also when all values differ, that
// takes less time than comparing them.
bool find_distinct(const tab& table, const result_columns& shown, id_list& out) {
    if (shown.names.size != 1 || !shown.columns[0].table ||
        !table.find_id(shown.columns[0].stored, disk::op_type::one_each, {}, {}, out))
        return false;
    disk_adt::sort_ids(out);
    return true;
}

// Without a condition on its partners a join leaves most rows.
bool drops_rows(const step& s) {
    switch (s.part.type) {
        case r_line_inner_expr:
        case r_line_inter_expr:
        case r_exists_expr:
            return true;
        case r_expand_h:
            return any_within(s.part, [](const node& n) { return n.type == r_where_cond; });
        default:
            return false;
    }
}

// The steps in front of a "first 10" or "last 10". False when there is none, or one of them can't
// be tried.
bool add_up_to_first(step_list& steps, trial& attempt) {
    for (step& next : steps) {
        if (!attempt.add(next)) return false;
        if (next.wanted.most != step::everything) return true;
    }
    return false;
}

// Of "order by a desc range 5001 5020", when the rows in front of it are found.
bool find_page(step_list& steps, trial& attempt, id_list& ids) {
    const auto is_order = [](const step& s) { return s.part.type == r_order; };
    const auto range = std::find_if_not(steps.begin(), steps.end(), is_order);
    if (range->part.type != r_line_range_expr || places_of(range->part, ids.size).from < far_page)
        return true;
    if (!attempt.put_in_order(ids)) return false;
    keep_places(range->part, ids);
    steps.erase(steps.begin(), std::next(range));
    return true;
}

}  // namespace

bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, const id_list* found,
                      id_list& out) {
    const node& where = *child(select_one, r_where);
    std::unique_ptr<all_of> also;
    const auto find_all = [&] {
        if (found) return out = *found, true;
        return select_where(database, table, where, out, outer, nullptr, also.get());
    };
    if (end_rows ends(database, table, select_one); !found && !outer && ends.are_enough(steps))
        return ends.find(out);
    if (steps.empty()) return find_all();
    const node& first = steps.front().part;
    const auto is_range = [](const step& s) { return s.part.type == r_line_range_expr; };
    const bool has_range = std::any_of(steps.begin(), steps.end(), is_range);
    // A select that runs for each row of another finds few, mostly: no filter is worth a look.
    const bool has_filter = !outer && std::any_of(steps.begin(), steps.end(), drops_rows);
    result_columns shown;
    if (!(has_range || has_filter) || !shown.read(*child(select_one, r_exprs), table, outer))
        return find_all();

    if (first.type == r_line_range_expr) {
        steps.pop_front();
        return find_places(database, table, where, outer, first, out);
    }
    const bool is_distinct = first.type == r_line_inter_expr && !child(first, r_expr);
    if (is_distinct && !child(where, r_where_cond) && find_distinct(table, shown, out)) {
        steps.pop_front();
        return true;
    }
    if (has_filter && !found) also = narrowed_by(steps, table, shown);
    if (has_range) {
        trial attempt(database, table, select_one, outer, shown);
        if (add_up_to_first(steps, attempt))
            return attempt.find(also.get(), out) && find_page(steps, attempt, out);
    }
    if (!find_all()) return false;
    if (first.type != r_line_inner_expr || !trial::can_pay(out)) return true;
    trial attempt(database, table, select_one, outer, shown);
    return !attempt.add(steps.front()) || attempt.keep_passing(out);
}

}  // namespace vor::db::sql
