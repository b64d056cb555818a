#include "db/sql/trial.h"

#include <algorithm>
#include <cmath>

#include "db/disk/row_order.h"
#include "db/sql/literals.h"
#include "db/sql/race.h"
#include "db/sql/sure_expr.h"
#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

// Most steps let many rows pass, so that few rows decide.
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

// Whether the rows found earlier are still in front, or at the end: nothing stands in between.
bool goes_on(const id_list& earlier, const id_list& ids, bool from_end) {
    return earlier.size <= ids.size &&
           std::equal(earlier.begin(), earlier.end(),
                      from_end ? ids.end() - earlier.size : ids.begin());
}

}  // namespace

// ---- What the steps do

bool trial::add(step& next) {
    const node& part = next.part;
    wanted = next.wanted;
    if (is_random(part)) return false;
    if (part.type == r_project || part.type == r_rename || part.type == r_recompute) {
        if (!changed) changed = shown;
        return changed->follow(part);
    }
    if (changed && !shown.agree_on(part, *changed)) return false;
    switch (part.type) {
        case r_order:
            return add_order(next);
        case r_line_inner_expr:
            return add_filter(next);
        case r_exists_expr:
            has_join ? add_test(next) : add(next, exists);
            return true;
        case r_expand_h:
            return !changed && add_join(next);
        case r_line_inter_expr:
            return !child(part, r_expr) && add_distinct(next);
        default:
            return false;
    }
}

void trial::add(step& next, stage& to) {
    to.steps.push_back(&next);
    shown.add_named(next.part, own, to.columns);
}

void trial::add_test(step& next) {
    if (!has_join) tests.push_back({});
    add(next, tests[tests.size - 1]);
}

// What may be refused at a row must see neither more rows than without a trial, nor fewer, and in
// their order: the reason names the first one.
bool trial::add_unsure() {
    if (may_fail || has_order()) return false;
    test_exists_early();
    may_fail = true;
    return true;
}

// From now on an exists is a test like others: what it finds is put in order afterwards.
void trial::test_exists_early() {
    for (step* next : exists.steps) add_test(*next);
    exists = {};
}

bool trial::add_filter(step& filter) {
    if (!suits_each(filter.part)) return false;
    const auto type_here = [&](const xstring& name) { return shown.type_of(name); };
    if (!never_fails(*child(filter.part, r_expr), type_here) && !add_unsure()) return false;
    add_test(filter);
    return true;
}

// Behind it the rows have the columns of their partners, too.
bool trial::add_join(step& join) {
    const node& select = *child(join.part, r_select_one);
    const node& mine = *child(join.part, r_field_name);
    const tab* other = table_in(database, select);
    const u64 key = shown.index_of(mine);
    if (may_fail || !other || key == dataset::npos) return false;
    result_columns theirs;
    bool are_known = theirs.read(*child(select, r_exprs), *other, join.outer);
    for (const step& next : steps_of(database, select, join.outer))
        if (!(are_known = are_known && theirs.follow(next.part))) theirs = {};
    const disk::val_info type = shown.columns[key].type();
    const disk::val_info their_type =
        are_known ? theirs.type_of(fot_name(next(mine, r_field_name))) : disk::val_info();
    // A text beside dates or times is refused when it can't be read as one.
    const bool may_be_text = !type.is_valid() || type.is_string();
    const bool is_sure = !may_be_text || (their_type.is_valid() && !their_type.is_temporal());
    if (!is_sure && !add_unsure()) return false;
    // An exists in front stays there: a join that gets no row isn't refused.
    test_exists_early();
    const u64 their_key = are_known ? theirs.index_of(next(mine, r_field_name)) : dataset::npos;
    joined = {};
    if (key < own && their_key != dataset::npos)
        joined = {shown.columns[key], theirs.columns[their_key]};
    last_join = shown.names.size;
    shown.add(theirs, are_known);
    add_test(join);
    has_join = true;
    return true;
}

// One by columns of partners needs the joins, too.
bool trial::add_order(step& next) {
    if (!shown.add_order(next.part, order)) return false;
    const auto is_theirs = [&](const node& key) {
        return key.type == r_field_name && shown.index_of(key) >= own;
    };
    if (any_within(next.part, is_theirs))
        for (step* test : tests[tests.size - 1].steps)
            if (test->part.type == r_expand_h) add(*test, orders);
    add(next, orders);
    by_partners = {};
    const node& first = *child(next.part, r_field_name);
    if (!is_theirs(first)) return true;
    order.by = {};
    by_partners = joined;
    by_partners.by = shown.columns[shown.index_of(first)];
    return shown.index_of(first) >= last_join && by_partners.is_known();
}

// Of equal rows the first one stays: those that stay of the first rows do so of all.
bool trial::add_distinct(step& next) {
    const result_columns& now = changed ? *changed : shown;
    if (has_order() || wanted.from_end || wanted.most == step::everything || !now.are_all)
        return false;
    test_exists_early();
    distinct.steps.push_back(&next);
    for (const result_columns::column& compared : now.columns)
        distinct.columns.push_back(compared.place);
    return std::all_of(distinct.columns.begin(), distinct.columns.end(),
                       [&](u64 place) { return place < own; });
}

// ---- How many rows are tried

// The last order as a where clause can find its first rows. It can't when no column stands there.
first_wanted trial::first_in_order(u64 count) const {
    first_wanted out = order;
    out.descending = order.descending != wanted.from_end;
    out.count = has_order() && !order.by.length ? step::everything : count;
    return out;
}

// What the where finds: the first rows in the last order, and perhaps others.
bool trial::find_first(u64 count, all_of* also, first_wanted& first, id_list& out) const {
    first = first_in_order(count);
    out.resize(0);
    if (by_partners.by.table && count != step::everything) {
        first_wanted few{many};
        if (!select_where(database, table, where, out, outer, &few, also)) return false;
        if (few.got_all) return true;  // sooner read than looked for among those of partners
        out.resize(0);
        if (id_list some; by_partners.find({count, first.descending}, some)) {
            all_of partnered(table);
            partnered.add(std::make_unique<row_list>(std::move(some)));
            first.got_all = false;
            if (!select_where(database, table, where, out, outer, nullptr, &partnered))
                return false;
            keep_in_order(partnered, out);
            return true;
        }
    }
    return select_where(database, table, where, out, outer, &first, also);
}

bool trial::find(all_of* also, id_list& out) {
    // Rows found, however many pass.
    const bool tests_all = has_order() || may_fail || distinct.steps.size;
    // When few rows don't tell, these steps take no less time on few columns.
    const bool reads_all = distinct.steps.size || by_partners.by.table;
    if (!tests_all) test_exists_early();
    if (!(tests.size || exists.steps.size || distinct.steps.size)) {
        first_wanted first = first_in_order(wanted.most);
        return select_where(database, table, where, out, outer, &first) && keep_wanted(out);
    }
    const disk::portion enough = tests_all ? disk::portion() : wanted;
    const u64 few = std::clamp<u64>(wanted.most, first_tried, many);
    const bool is_page = wanted.most < 4 * many;  // for more, all rows may be needed anyway
    const u64 at_first = is_page ? std::max(few, wanted.most) : few;
    u64 count = may_fail || runs_once(where) ? step::everything : at_first;
    id_list ids, earlier, passed;
    for (u64 tried = 0;;) {
        first_wanted first;
        earlier.swap(ids);
        if (!find_first(count, also, first, ids)) return false;
        if (first.got_all && (ids.size <= few || reads_all)) {  // sooner read than tried
            out.swap(ids);
            const bool has_filter = tests.size > u64(has_join);  // in front of joins
            return !has_filter || !can_pay(out) || keep_passing(out);
        }
        if (!goes_on(earlier, ids, enough.from_end)) passed.size = tried = 0;
        if (!add_passing(tests, ids, tried, enough, passed)) return false;
        out = passed;
        if (distinct.steps.size && !keep_different(out)) return false;
        if (first.got_all || out.size >= wanted.most) {
            if (!keep_wanted(out)) return false;
            if (out.size >= wanted.most) return true;
        }
        if (first.got_all) {
            // Filters may have dropped all rows before an exists was asked: by a single one it
            // tells why it fails.
            if (!out.size && ids.size) out.push_back(ids[0]);
            return true;
        }
        count = std::max(next_count(ids, out.size), 2 * count);
        if (reads_all && count > table.rows() / 16) count = step::everything;
        if (count != step::everything) continue;
        test_exists_early();  // few pass, so it wouldn't end before all others did
        passed.size = tried = 0;
    }
}

// As many as the part that passed suggests, in case it was a lucky one. In an order each row takes
// so long that a large part of the table is sooner read as a whole. That isn't so of rows that lie
// close together, as the newest do: then it may have been an unlucky part, too.
u64 trial::next_count(const id_list& tried, u64 passed) const {
    const double rows = tried.size, unsure = std::sqrt(passed);
    const double likely = rows / std::max(passed - unsure, 0.1) * wanted.most;
    if (has_order() && tried.size >= many) {
        const auto [least, most] = std::minmax_element(tried.begin(), tried.end());
        const bool are_close = *most - *least < 4 * tried.size;
        const double needed = are_close ? rows / (passed + unsure + 1) * wanted.most : likely;
        if (needed > table.rows() / 4) return step::everything;
    }
    return std::clamp<double>(likely, 2 * rows, 16 * rows);
}

bool trial::can_pay(const id_list& ids) {
    return ids.size > many;
}

// When the filter lets many of the first rows pass, all are read at once. So they are when it names
// many columns.
bool trial::keep_passing(id_list& ids) {
    if (tests[0].columns.size * 2 > own) return true;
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

// ---- What they leave

// Adds the rows that pass all stages, from the first one on that wasn't tried yet, or from the last
// one back, until there are enough. A portion at a time, in small memory that is used again.
bool trial::add_passing(const stages& all, const id_list& ids, u64& tried, disk::portion enough,
                        id_list& out) {
    const auto [most, from_end] = enough;
    id_list some;
    adt::vector<u64> places;
    if (from_end) std::reverse(out.begin(), out.end());
    for (u64 count; tried < ids.size && out.size < most; tried += count) {
        count = std::min<u64>({ids.size - tried, std::max(most, 4 * tried), rows_tested});
        some.resize(count);
        std::copy_n(ids.begin() + (from_end ? ids.size - tried - count : tried), count,
                    some.begin());
        for (u64 i = 0; i < all.size && some.size; ++i) {
            const bool is_last = i + 1 == all.size;
            const disk::portion needed{is_last ? most - out.size : step::everything, from_end};
            if (!run(all[i], needed, some, places)) return false;
            some = at(some, places);
        }
        if (from_end) std::reverse(some.begin(), some.end());
        for (const u64 id : some) out.push_back(id);
    }
    if (from_end) std::reverse(out.begin(), out.end());
    return true;
}

// Of rows that passed: leaves those wanted, and perhaps some more, where they stand.
bool trial::keep_wanted(id_list& ids) {
    if (exists.steps.size) return keep_found(ids);
    const auto [most, from_end] = wanted;
    const u64 extra = ids.size - std::min(ids.size, most);
    // Some more are sooner read than put in order twice.
    if (extra * own <= ids.size + 4 * std::min(ids.size, most)) return true;
    if (has_order()) return keep_first(ids);
    if (from_end) std::copy(ids.begin() + extra, ids.end(), ids.begin());
    ids.size = most;
    return true;
}

// The table is read from its beginning to its end: of a block of rows and the best before them the
// best stay.
bool trial::keep_first(id_list& ids) {
    const u64 block = wanted.most + std::max<u64>(2 * wanted.most, rows_ordered);
    const disk::row_order in_table = disk::in_order(ids);
    adt::vector<u64> best, left;
    for (const disk::row_pick* next = in_table.begin(); next != in_table.end();) {
        while (next != in_table.end() && best.size < block) best.push_back((next++)->at);
        disk_adt::sort_ids(best);  // of equal rows the first or the last one comes first
        if (!run(orders, wanted, at(ids, best), left)) return false;
        best = at(best, left);
    }
    disk_adt::sort_ids(best);
    ids = at(ids, best);
    return true;
}

bool trial::put_in_order(id_list& ids) {
    adt::vector<u64> places;
    if (!run(orders, wanted, ids, places)) return false;
    ids = at(ids, places);
    return true;
}

// Those for which the exists finds something, from the first one in the order on.
bool trial::keep_found(id_list& ids) {
    id_list in_order = ids, found;
    stages last;
    last.push_back(exists);
    if (has_order()) {
        adt::vector<u64> places;
        if (!run(orders, {}, ids, places)) return false;
        in_order = at(ids, places);
    }
    u64 tried = 0;
    if (!add_passing(last, in_order, tried, wanted, found)) return false;
    row_list kept(std::move(found));
    keep_in_order(kept, ids);
    return true;
}

bool trial::keep_different(id_list& ids) {
    adt::vector<u64> places;
    if (!run(distinct, {}, ids, places)) return false;
    ids = at(ids, places);
    return true;
}

// The places of the rows that stay, as the steps leave them.
bool trial::run(const stage& some, disk::portion needed, const id_list& ids,
                adt::vector<u64>& places) {
    rows.clear();
    if (!select_exprs(exprs, {.table = &table, .ids = &ids}, rows, &some.columns)) return false;
    for (u64 i = 0; i < ids.size; ++i) rows.row_at(i).id = i;
    for (step* next : some.steps) {
        if (rows.empty()) break;  // else a later step's refusal would come before an earlier one's
        if (!next->run(rows, next == some.steps[some.steps.size - 1] ? needed : disk::portion()))
            return false;
    }
    places.size = 0;
    for (const dataset::row& row : rows.lines) places.push_back(row.id);
    return true;
}

}  // namespace vor::db::sql
