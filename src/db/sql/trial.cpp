#include "db/sql/trial.h"

#include <algorithm>
#include <cmath>

#include "db/disk/row_order.h"
#include "db/sql/evaluators.h"
#include "db/sql/literals.h"
#include "db/sql/race.h"
#include "db/sql/sure_expr.h"
#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

// Most steps let many rows pass, so trying a few is usually enough.
util::threshold first_tried{"rows tried at first", 16, 3};
util::threshold many{"rows tried before they are read", 4096, 3};
util::threshold rows_tested{"rows tried at a time", 4096, 3};
util::threshold rows_ordered{"rows put in order at a time", 65536, 3};

adt::vector<u64> at(const adt::vector<u64>& all, const adt::vector<u64>& places) {
    adt::vector<u64> out;
    out.reserve_raw(places.size);
    for (const u64 i : places) out.push_back(all[i]);
    return out;
}

// Whether the rows found earlier are still the first ones or, with from_end, the last ones.
bool goes_on(const id_list& earlier, const id_list& ids, bool from_end) {
    return earlier.size <= ids.size &&
           std::equal(earlier.begin(), earlier.end(),
                      from_end ? ids.end() - earlier.size : ids.begin());
}

}  // namespace

// ---- What the steps do

bool trial::add(step& next) {
    wanted = next.wanted;
    const effect does = next.does();
    if (is_random(next.part)) return false;
    if (does == effect::project || does == effect::recompute) {
        if (!changed) changed = shown;
        return next.change_columns(*changed);
    }
    if (changed && !shown.agree_on(next.part, *changed)) return false;
    switch (does) {
        case effect::order:
            return add_order(next);
        case effect::filter:
            return add_filter(next);
        case effect::join:
            return !changed && add_join(next);
        case effect::distinct:
            return add_distinct(next);
        default:
            return false;
    }
}

void trial::add(step& next, stage& to) {
    to.steps.push_back(&next);
    shown.add_named(next.part, own_columns, to.columns);
}

void trial::add_test(step& next) {
    if (shown.joins.empty()) tests.push_back({});
    add(next, tests[tests.size - 1]);
}

// For a step that may be refused at some row: it must see exactly the rows that it would see
// without a trial, in the same order, since the message names the first one. False when it can't.
bool trial::try_all_rows() {
    if (may_fail || has_order()) return false;
    test_slow_early();
    return may_fail = true;
}

// From now on slow filters are ordinary tests: the rows they leave are put in order afterwards.
void trial::test_slow_early() {
    for (step* next : slow.steps) add_test(*next);
    slow = {};
}

bool trial::add_filter(step& filter) {
    if (filter.is_slow() && shown.joins.empty()) return add(filter, slow), true;
    const bool is_sure = filter.is_slow() || filter.never_fails(shown);
    if (!is_sure && !(suits_each(filter.part) && try_all_rows())) return false;
    add_test(filter);
    return true;
}

// An exists before the join must be tested before it: a join that gets no rows isn't refused.
bool trial::add_join(step& join) {
    if (may_fail || !(join.never_fails(shown) || try_all_rows())) return false;
    test_slow_early();
    add_test(join);
    return join.change_columns(shown);
}

// An order by a column of partners needs the joins, too.
bool trial::add_order(step& next) {
    if (!shown.add_order(next.part, order)) return false;
    const auto is_theirs = [&](const node& key) {
        return key.type == r_field_name && shown.columns[shown.index_of(key)].source;
    };
    if (any_within(next.part, is_theirs))
        for (step* test : tests[tests.size - 1].steps)
            if (test->does() == effect::join) add(*test, orders);
    add(next, orders);
    by_partners = {};
    const node& first = *child(next.part, r_field_name);
    if (!is_theirs(first)) return true;
    order.by = {};
    by_partners = {shown.joins.back(), shown.columns[shown.index_of(first)]};
    return by_partners.by.source == shown.joins.size() && by_partners.is_usable();
}

// Only an equal row before it drops a row, so the first rows alone show which of them stay.
bool trial::add_distinct(step& next) {
    const result_columns& now = changed ? *changed : shown;
    if (has_order() || wanted.from_end || wanted.most == step::everything || !now.are_all)
        return false;
    test_slow_early();
    distinct.steps.push_back(&next);
    for (const result_columns::column& compared : now.columns)
        distinct.columns.push_back(compared.origin);
    return std::all_of(distinct.columns.begin(), distinct.columns.end(),
                       [&](u64 column) { return column < own_columns; });
}

// ---- Finding the rows

bool trial::find(all_of* candidates, id_list& out) {
    const bool tests_all = has_order() || may_fail || distinct.steps.size;
    if (!tests_all) test_slow_early();
    const disk::portion enough = tests_all ? disk::portion() : wanted;
    const u64 few = std::clamp<u64>(wanted.most, first_tried, many);
    id_list ids, earlier;  // to be tried now, and those tried last time
    id_list passed;        // those that passed the tests
    u64 tried = 0;
    for (u64 count = first_count();; count = std::max(next_count(ids, out.size), 2 * count)) {
        bool got_all;
        earlier.swap(ids);
        if (!find_rows(count, candidates, ids, got_all)) return false;
        if (got_all && (ids.size <= few || by_partners.by.table))  // faster to read than to try
            return out.swap(ids), true;
        if (!earlier.size && begins_with_top(count, ids)) {
            if (!keep_top(ids)) return false;
            got_all = false;
        }
        if (!goes_on(earlier, ids, enough.from_end)) passed.size = tried = 0;
        if (!add_passing(tests, ids, tried, enough, passed)) return false;
        if (distinct.steps.size && !run(distinct, {}, passed)) return false;
        out = passed;
        if ((got_all || out.size >= wanted.most) && !keep_wanted(out)) return false;
        if (got_all || out.size >= wanted.most) break;
    }
    // The tests may have dropped all rows before an exists ran: a single row makes it report why it
    // fails.
    if (!out.size) out.push_back(ids[0]);
    return true;
}

u64 trial::first_count() const {
    if (!(tests.size || slow.steps.size || distinct.steps.size)) return wanted.most;
    if (may_fail || runs_once(where)) return step::everything;
    // When very many are wanted, all rows may be needed anyway: begin with fewer.
    return wanted.most < 4 * many ? std::max<u64>(wanted.most, first_tried) : u64{many};
}

// Whether only the first of these rows in the order look for partners, as that would take too long
// for all. If too few have one, the where and the tests run again.
bool trial::begins_with_top(u64 count, const id_list& ids) const {
    const bool may_repeat = count != step::everything;
    const bool has_own_order = orders.steps.size == 1;  // without partners
    return may_repeat && has_own_order && shown.joins.size() && ids.size / 4 > wanted.most;
}

// If 3 of 16 rows passed, ten need about 50, but 130 if those 3 were luck: that is the estimate.
// Rows in an order are usually far apart and slow to read: beyond a quarter of the table, reading
// all is faster. The newest are close together: for them the lowest estimate decides.
u64 trial::next_count(const id_list& tried, u64 passed) const {
    const double rows = tried.size, unsure = std::sqrt(passed);
    const double estimate = rows / std::max(passed - unsure, 0.1) * wanted.most;
    if (has_order() && tried.size >= many) {
        const auto [least, most] = std::minmax_element(tried.begin(), tried.end());
        const bool are_close = *most - *least < 4 * tried.size;
        const double lowest = rows / (passed + unsure + 1) * wanted.most;
        if ((are_close ? lowest : estimate) > table.rows() / 4) return step::everything;
    }
    return std::clamp<double>(estimate, 2 * rows, 16 * rows);
}

// What to ask the where for: the first rows in the last order, or all rows when the first key of
// that order isn't a stored column of the table.
top_n trial::top_in_order(u64 count) const {
    top_n out = order;
    out.descending = order.descending != wanted.from_end;
    out.count = has_order() && !order.by.length ? step::everything : count;
    return out;
}

// Finds the rows to try: `count` rows of the where, and possibly others.
bool trial::find_rows(u64 count, all_of* candidates, id_list& out, bool& got_all) const {
    if (by_partners.by.table && count != step::everything) {
        if (!select_where(database, table, where, out, outer, candidates, {many}, &got_all))
            return false;
        if (got_all) return true;  // faster to read than to look for among the partners' rows
        if (id_list some; by_partners.find({count, order.descending != wanted.from_end}, some)) {
            all_of partnered(table);
            partnered.add(std::make_unique<row_list>(std::move(some)));
            return select_where(database, table, where, out, outer, &partnered) &&
                   (keep_in_order(partnered, out), true);
        }
    }
    const top_n top = top_in_order(count);
    return select_where(database, table, where, out, outer, candidates, top, &got_all);
}

// ---- What the steps leave

// Adds the rows that pass all stages until there are enough, from the first untried row on or, with
// from_end, from the last one back. It tries a portion at a time, to reuse a small buffer.
bool trial::add_passing(const stages& all, const id_list& ids, u64& tried, disk::portion enough,
                        id_list& out) {
    const auto [most, from_end] = enough;
    id_list some;
    if (from_end) std::reverse(out.begin(), out.end());
    for (u64 count; tried < ids.size && out.size < most; tried += count) {
        count = std::min<u64>({ids.size - tried, std::max(most, 4 * tried), rows_tested});
        some.resize(count);
        std::copy_n(ids.begin() + (from_end ? ids.size - tried - count : tried), count,
                    some.begin());
        for (u64 i = 0; i < all.size && some.size; ++i) {
            const bool is_last = i + 1 == all.size;
            const disk::portion needed{is_last ? most - out.size : step::everything, from_end};
            if (!run(all[i], needed, some)) return false;
        }
        if (from_end) std::reverse(some.begin(), some.end());
        for (const u64 id : some) out.push_back(id);
    }
    if (from_end) std::reverse(out.begin(), out.end());
    return true;
}

// Reduces rows that passed the tests to those wanted, and possibly more, without reordering them.
bool trial::keep_wanted(id_list& ids) {
    if (slow.steps.size) return keep_passing_slow(ids);
    const auto [most, from_end] = wanted;
    if (ids.size <= most) return true;
    const u64 extra = ids.size - most;
    if (extra * own_columns <= ids.size + 4 * most) return true;  // faster to read than to sort
    if (has_order()) return keep_top(ids);
    if (from_end) std::copy(ids.begin() + extra, ids.end(), ids.begin());
    ids.size = most;
    return true;
}

// Keeps the first rows in the order. All are read in table order, a block at a time: the best of
// one block compete with the next.
bool trial::keep_top(id_list& ids) {
    const u64 block = wanted.most + std::max<u64>(2 * wanted.most, rows_ordered);
    const disk::row_order in_table = disk::in_order(ids);
    adt::vector<u64> best, left;
    for (const disk::row_pick* next = in_table.begin(); next != in_table.end();) {
        while (next != in_table.end() && best.size < block) best.push_back((next++)->at);
        disk_adt::sort_ids(best);  // the order of equal rows depends on their positions
        if (!run(orders, wanted, at(ids, best), left)) return false;
        best = at(best, left);
    }
    disk_adt::sort_ids(best);
    ids = at(ids, best);
    return true;
}

// Keeps the rows that pass the slow filters, which begin with the first row in the order and stop
// when enough have passed.
bool trial::keep_passing_slow(id_list& ids) {
    id_list in_order = ids, found;
    if (has_order() && !run(orders, {}, in_order)) return false;
    stages last;
    last.push_back(slow);
    u64 tried = 0;
    if (!add_passing(last, in_order, tried, wanted, found)) return false;
    row_list kept(std::move(found));
    keep_in_order(kept, ids);
    return true;
}

bool trial::put_in_order(id_list& ids) {
    return run(orders, wanted, ids);
}

bool trial::can_pay(const id_list& ids) {
    return ids.size > many;
}

// Keeps all rows, to be read at once, when many of the first ones pass the filter or when it uses
// many columns.
bool trial::keep_passing(id_list& ids) {
    if (tests[0].columns.size * 2 > own_columns) return true;
    const u64 all = ids.size;
    id_list passed;
    u64 tried = 0;
    ids.size = many;
    if (!add_passing(tests, ids, tried, {}, passed)) return false;
    ids.size = all;
    if (passed.size > tried / 4) return true;
    if (!add_passing(tests, ids, tried, {}, passed)) return false;
    ids.swap(passed);
    return true;
}

bool trial::run(const stage& some, disk::portion needed, id_list& ids) {
    adt::vector<u64> places;
    if (!run(some, needed, ids, places)) return false;
    ids = at(ids, places);
    return true;
}

// The positions in ids of the rows that stay, in the order in which the steps leave them.
bool trial::run(const stage& some, disk::portion needed, const id_list& ids,
                adt::vector<u64>& places) {
    rows.clear();
    if (!select_exprs(exprs, {.table = &table, .ids = &ids}, rows, &some.columns)) return false;
    for (u64 i = 0; i < ids.size; ++i) rows.row_at(i).id = i;
    for (step* next : some.steps) {
        if (rows.empty()) break;  // or a later step could be refused before an earlier one
        if (!next->run(rows, next == some.steps[some.steps.size - 1] ? needed : disk::portion()))
            return false;
    }
    places.size = 0;
    for (const dataset::row& row : rows.lines) places.push_back(row.id);
    return true;
}

}  // namespace vor::db::sql
