#include "db/sql/needed_rows.h"

#include <algorithm>
#include <cmath>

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
           step_list& steps, const id_list* found)
        : database(database),
          table(table),
          exprs(*child(select_one, r_exprs)),
          where(*child(select_one, r_where)),
          outer(outer),
          steps(steps),
          found(found) {}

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
        if (first == r_line_inner_expr) {
            trial attempt(database, table, exprs, shown);
            if (attempt.add(steps.front())) return find_all(out) && keep_passing(attempt, out);
        }
        return find_all(out);
    }

private:
    static constexpr u64 everything = step::everything;

    bool find_where(const first_wanted& first, id_list& out) const {
        if (found) return out = *found, true;
        return select_where(database, table, where, out, outer,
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
            if (next.wanted.most != everything) return true;
        }
        return false;
    }

    // Tries ever more rows until enough of them pass.
    bool find_first(trial& attempt, id_list& out) const {
        const disk::portion wanted = attempt.wanted();
        if (!attempt.has_tests())
            return find_where(attempt.first_in_order(wanted.most), out) && attempt.keep_wanted(out);
        const bool has_order = attempt.has_order(), tries_all = attempt.must_try_all();
        const disk::portion enough = has_order || tries_all ? disk::portion() : wanted;
        const u64 few = std::clamp<u64>(wanted.most, first_tried, many);
        u64 count = tries_all || runs_once() ? everything : few;
        id_list ids, passed;
        for (u64 tried = 0;;) {
            const first_wanted first = attempt.first_in_order(count);
            ids.resize(0);
            if (!find_where(first, ids)) return false;
            if (first.got_all && ids.size <= few) {  // sooner read than tried
                out.swap(ids);
                return true;
            }
            if (has_order && tried != ids.size) passed.size = tried = 0;  // others stand in between
            if (!attempt.add_passing(ids, tried, enough, passed)) return false;
            out = passed;
            if (first.got_all || passed.size >= wanted.most) {
                if (!attempt.keep_wanted(out)) return false;
                if (out.size >= wanted.most) return true;
            }
            if (first.got_all) {
                // Filters may have dropped all rows before an exists was asked: by a single one it
                // tells why it fails.
                if (!out.size && ids.size) out.push_back(ids[0]);
                return true;
            }
            count = next_count(ids.size, out.size, wanted.most, has_order);
            if (count != everything) continue;
            attempt.test_exists_early();  // few pass, so it wouldn't end before all others did
            passed.size = tried = 0;
        }
    }

    // As many as the part that passed suggests, in case it was a lucky one. In an order each row
    // takes so long that a large part of the table is sooner read as a whole.
    u64 next_count(u64 tried, u64 passed, u64 wanted, bool has_order) const {
        const double surely = std::max(passed - std::sqrt(passed), 0.1);
        const double likely = tried / surely * wanted;
        if (has_order && tried >= many && likely > table.rows() / 4) return everything;
        return std::clamp<double>(likely, 2 * tried, 16 * tried);
    }

    // A select in the condition should run once, and what is random finds others each time.
    bool runs_once() const {
        return is_random(where) ||
               any_within(where, [](const node& part) { return part.type == r_select; });
    }

    // What a filter leaves. When it lets many of the first rows pass, all are read at once, and few
    // are sooner read than tried.
    bool keep_passing(trial& attempt, id_list& ids) const {
        if (ids.size <= many || !attempt.is_narrow()) return true;
        const u64 all = ids.size;
        id_list passed;
        u64 tried = 0;
        ids.size = many;
        if (!attempt.add_passing(ids, tried, {}, passed)) return false;
        ids.size = all;
        if (passed.size > tried / 4) return true;
        if (!attempt.add_passing(ids, tried, {}, passed)) return false;
        ids.swap(passed);
        return true;
    }

    disk::db& database;
    const tab& table;
    const node& exprs;
    const node& where;
    const row_scope* const outer;
    step_list& steps;
    const id_list* const found;
};

}  // namespace

bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, const id_list* found,
                      id_list& out) {
    return search(database, table, select_one, outer, steps, found).find(out);
}

}  // namespace vor::db::sql
