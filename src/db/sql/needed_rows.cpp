#include "db/sql/needed_rows.h"

#include <algorithm>

#include "db/sql/literals.h"
#include "db/sql/sure_expr.h"
#include "db/sql/trial.h"
#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::val;

namespace {

// Most steps let many rows pass, so that few rows decide.
util::threshold first_tried{"rows tried at first", 16, 3};
util::threshold many{"rows tried before they are read", 4096, 3};

class search {
public:
    search(disk::db& database, const tab& table, const node& select_one, const row_scope* outer,
           step_list& steps)
        : database(database),
          table(table),
          exprs(*child(select_one, r_exprs)),
          where(*child(select_one, r_where)),
          outer(outer),
          steps(steps) {}

    bool find(id_list& out) {
        if (steps.empty()) return find_all(out);
        const auto is_range = [](const step& s) { return s.part.type == r_line_range_expr; };
        const bool has_range = std::any_of(steps.begin(), steps.end(), is_range);
        const u64 first = steps.front().part.type;
        // A select that runs for each row of another finds few, mostly: no filter is worth a look.
        const bool has_filter =
            !outer && (first == r_line_inner_expr || first == r_line_inter_expr);
        result_columns shown;
        if (!(has_range || has_filter) || !shown.read(exprs, table, outer)) return find_all(out);

        if (first == r_line_range_expr) return find_places(out);
        if (first == r_line_inter_expr && find_distinct(shown, out)) return true;
        if (has_range) {
            trial attempt(database, table, exprs, shown);
            if (add_up_to_first(attempt)) return find_first(attempt, out);
        }
        if (first != r_line_inner_expr) return find_all(out);
        trial attempt(database, table, exprs, shown);
        if (!attempt.add(steps.front())) return find_all(out);
        id_list ids;
        return find_all(ids) && keep_passing(attempt, ids, out);
    }

private:
    static constexpr u64 everything = step::everything;

    bool find_where(const first_wanted& first, id_list& out) const {
        return select_where(database, &table, &where, out, outer,
                            first.count == everything ? nullptr : &first);
    }

    bool find_all(id_list& out) const { return find_where({everything}, out); }

    // "first 10", "last 10", "nth 5" or "range 5 8" right behind the select.
    bool find_places(id_list& out) {
        const node& range = steps.front().part;
        steps.pop_front();
        if (!child(where, r_where_cond)) {
            const auto [from, to] = places_of(range, table.rows());
            table.find_range_id(disk::op_type::range, val(from + 1), val(to), out);
            return true;
        }
        const auto [most, from_end] = needed_by(range);
        if (!find_where({.count = most, .descending = from_end}, out)) return false;
        const auto [from, to] = places_of(range, out.size);
        std::copy(out.begin() + from, out.begin() + to, out.begin());
        out.resize(to - from);
        return true;
    }

    // An index has equal values side by side and the first row of each in front, so leaps from
    // value to value find what "all_each on distinct" leaves. Also when all values differ, that
    // takes less time than comparing them.
    bool find_distinct(const result_columns& shown, id_list& out) {
        if (child(steps.front().part, r_expr) || child(where, r_where_cond) ||
            shown.names.size != 1 || !shown.columns[0].table ||
            !table.find_id(shown.columns[0].stored, disk::op_type::one_each, {}, {}, out))
            return false;
        disk_adt::sort_ids(out);
        steps.pop_front();
        return true;
    }

    // The steps in front of a "first 10" or "last 10". False when there is none, or one of them
    // can't be tried.
    bool add_up_to_first(trial& attempt) {
        for (step& next : steps) {
            if (!attempt.add(next)) return false;
            const auto [wanted, from_end] = next.wanted;
            if (wanted == everything) continue;
            // From the end, another row could be refused first.
            if (from_end && attempt.must_try_all() && !attempt.has_order()) return false;
            // So many take longer to find and put in order twice than all take to read.
            const bool are_many = wanted > many && wanted > table.rows() / 8;
            return !(are_many && attempt.has_tests() && attempt.has_order());
        }
        return false;
    }

    // Tries ever more rows until enough of them pass.
    bool find_first(trial& attempt, id_list& out) const {
        const u64 wanted = attempt.wanted().most;
        if (!attempt.has_tests())
            return find_where(attempt.first_in_order(wanted), out) && attempt.keep_first(out);
        const u64 few = std::max<u64>(first_tried, wanted);
        const bool has_order = attempt.has_order();
        const disk::portion enough =
            has_order || attempt.must_try_all() ? disk::portion() : attempt.wanted();
        u64 count = attempt.must_try_all() || runs_once() ? everything : few;
        id_list ids, passed;
        for (u64 tried = 0, before = 0;;) {
            const first_wanted first = attempt.first_in_order(count);
            ids.resize(0);
            if (!find_where(first, ids)) return false;
            if (first.got_all && ids.size <= few) return keep_passing(attempt, ids, out);
            if (has_order && tried != ids.size) passed.size = tried = 0;  // others stand in between
            if (!attempt.add_passing(ids, tried, enough, passed)) return false;
            out = passed;
            if (first.got_all || passed.size >= wanted) {
                if (!attempt.keep_first(out)) return false;
                if (first.got_all || out.size >= wanted) return true;
            }
            // By the part that passed, unless the last rows added none; in an order this is worth
            // it for a small part of the table.
            const u64 more = out.size > before ? std::clamp<u64>(3 * wanted / out.size, 2, 16) : 16;
            before = out.size;
            const bool is_small = !has_order || ids.size <= table.rows() / more / more;
            count = is_small ? ids.size * more : everything;
        }
    }

    // A select in the condition should run once, and what is random finds others each time.
    bool runs_once() const {
        return is_random(where) ||
               any_within(where, [](const node& part) { return part.type == r_select; });
    }

    // What filters leave. When they let many of the first rows pass, all are read at once, and few
    // are sooner read than tried.
    bool keep_passing(trial& attempt, id_list& ids, id_list& out) const {
        const u64 all = ids.size;
        out.resize(0);
        if (all > many && attempt.is_narrow()) {
            u64 tried = 0;
            ids.resize(many);
            if (!attempt.add_passing(ids, tried, {}, out)) return false;
            ids.resize(all);  // they are still there
            if (out.size <= tried / 4) return attempt.add_passing(ids, tried, {}, out);
        }
        out.swap(ids);
        return true;
    }

    disk::db& database;
    const tab& table;
    const node& exprs;
    const node& where;
    const row_scope* const outer;
    step_list& steps;
};

}  // namespace

bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, id_list& out) {
    return search(database, table, select_one, outer, steps).find(out);
}

}  // namespace vor::db::sql
