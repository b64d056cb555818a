#include "db/sql/needed_rows.h"

#include <algorithm>

#include "db/sql/narrowing.h"
#include "db/sql/trial.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::val;

namespace {

util::threshold soon_read{"rows that are sooner read than thought about", 64, 1};
util::threshold far_page{"rows in front of a page that aren't read whole", 256, 1};

// Finds the rows of the where if the indexes show at once that there are few.
bool find_at_once(disk::db& database, const tab& table, const node& where, id_list& out) {
    const node* condition = child(where, r_where_cond);
    const auto conditions = condition ? read_ahead(database, table, *condition) : nullptr;
    return conditions && conditions->find(out, soon_read);
}

// Keeps only the rows that the limit leaves.
void keep_limited(const step& limit, id_list& ids) {
    const auto [from, to] = limit.leaves(ids.size);
    std::copy(ids.begin() + from, ids.begin() + to, ids.begin());
    ids.resize(to - from);
}

// select * from t where a > 5 first 10: the limit is the first step.
bool find_limited(disk::db& database, const tab& table, const node& where, const row_scope* outer,
                  const step& limit, id_list& out) {
    if (!child(where, r_where_cond)) {
        const auto [from, to] = limit.leaves(table.rows());
        table.find_range_id(disk::op_type::range, val(from + 1), val(to), out);
        return true;
    }
    const auto [most, from_end] = limit.wants();
    const top_n top{.count = most, .descending = from_end};
    if (!select_where(database, table, where, out, outer, nullptr, top)) return false;
    keep_limited(limit, out);
    return true;
}

bool is_limit(const step_ptr& s) {
    return s->does() == effect::limit;
}

// Whether a step is likely to drop many rows. A join is if its partners must fulfil a condition.
bool drops_rows(const step_ptr& s) {
    const auto is_condition = [](const node& n) { return n.type == r_where_cond; };
    return s->does() == effect::filter || s->does() == effect::distinct ||
           (s->does() == effect::join && any_within(s->part, is_condition));
}

// Adds the steps before the limit. False if there is no limit, or one of them can't be tried.
bool add_up_to_limit(const step_list& steps, trial& attempt) {
    for (const step_ptr& next : steps) {
        if (!attempt.add(*next)) return false;
        if (next->wanted.most != step::everything) return true;
    }
    return false;
}

// order by a desc range 5001 5020: of the 5020 rows that the trial has found, keeps twenty and
// removes the steps that this completes.
bool find_page(step_list& steps, trial& attempt, id_list& ids) {
    const auto is_order = [](const step_ptr& s) { return s->does() == effect::order; };
    const auto limit = std::find_if_not(steps.begin(), steps.end(), is_order);
    if (!is_limit(*limit) || (*limit)->leaves(ids.size).from < far_page) return true;
    if (!attempt.put_in_order(ids)) return false;
    keep_limited(**limit, ids);
    steps.erase(steps.begin(), std::next(limit));
    return true;
}

}  // namespace

bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, const id_list* found,
                      id_list& out) {
    const node& where = *child(select_one, r_where);
    std::unique_ptr<all_of> candidates;
    const auto find_all = [&] {
        if (found) return out = *found, true;
        return select_where(database, table, where, out, outer, candidates.get());
    };
    if (steps.empty()) return find_all();
    const bool has_limit = std::any_of(steps.begin(), steps.end(), is_limit);
    // A select that runs for each row of another usually finds few: trying its filters doesn't pay.
    const bool has_filter = !outer && std::any_of(steps.begin(), steps.end(), drops_rows);
    result_columns shown;
    if (!(has_limit || has_filter) || !shown.read(*child(select_one, r_exprs), table, outer))
        return find_all();

    if (is_limit(steps.front())) {
        const step_ptr limit = std::move(steps.front());
        steps.pop_front();
        return find_limited(database, table, where, outer, *limit, out);
    }
    if (has_filter && !found) {
        if (find_at_once(database, table, where, out)) return true;
        candidates = candidates_for(steps, table, shown);
    }
    if (has_limit) {
        trial attempt(database, table, select_one, outer, shown);
        if (add_up_to_limit(steps, attempt))
            return attempt.find(candidates.get(), out) && find_page(steps, attempt, out);
    }
    if (!find_all()) return false;
    step& first = *steps.front();
    if (first.does() != effect::filter || first.is_slow() || !trial::can_pay(out)) return true;
    trial attempt(database, table, select_one, outer, shown);
    return !attempt.add(first) || attempt.keep_passing(out);
}

bool leave_few(const step_list& steps, const tab& table, const node& exprs) {
    const effect first = steps.front()->does();
    result_columns shown;
    if ((first != effect::group && first != effect::distinct) ||
        std::none_of(std::next(steps.begin()), steps.end(), drops_rows) ||
        !shown.read(exprs, table, nullptr))
        return false;
    id_list few;
    const auto candidates = candidates_for(steps, table, shown);
    return candidates && candidates->find(few, race_rounds(table).end);
}

}  // namespace vor::db::sql
