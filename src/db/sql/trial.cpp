#include "db/sql/trial.h"

#include <algorithm>

#include "db/disk/row_order.h"
#include "db/sql/literals.h"
#include "db/sql/race.h"
#include "db/sql/sure_expr.h"
#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

util::threshold rows_tested{"rows tried at a time", 4096, 3};
util::threshold rows_ordered{"rows put in order at a time", 65536, 3};

adt::vector<u64> at(const adt::vector<u64>& all, const adt::vector<u64>& places) {
    adt::vector<u64> out;
    out.reserve_raw(places.size);
    for (const u64 i : places) out.push_back(all[i]);
    return out;
}

}  // namespace

// ---- What the steps do

bool trial::add(step& next) {
    last = &next;
    if (is_random(next.part)) return false;
    if (next.part.type == r_order) return add_order(next);
    const bool had_join = has_join;
    bool is_sure;
    if (!add_test(next, is_sure)) return false;
    // An exists in front of a "first 10" looks at no row behind the last one wanted.
    const bool ends = next.part.type == r_exists_expr && next.wanted.most != step::everything;
    if (!is_sure) {
        // What is said first depends on the order of rows and steps.
        if (may_fail || has_order() || (ends && next.wanted.from_end)) return false;
        may_fail = !ends;
    }
    const bool is_late = ends && (has_order() || may_fail) && !has_join;
    adt::vector<part>& parts = is_late ? late : tests;
    if (!had_join) parts.resize(parts.size + 1);
    part& to = parts[parts.size - 1];
    to.steps.push_back(&next);
    shown.add_named(next.part, own, to.columns);
    return true;
}

bool trial::add_test(const step& next, bool& is_sure) {
    const node& part = next.part;
    const auto type_here = [&](const xstring& name) { return shown.type_of(name); };
    if (part.type == r_expand_h) return !may_fail && add_join(next, is_sure);
    if (part.type == r_exists_expr) {
        const node& select = *child(part, r_select);
        is_sure = never_fails(select, table_in(database, *select.first()), type_here);
        return true;
    }
    if (part.type != r_line_inner_expr || !suits_each(part)) return false;
    is_sure = never_fails(*child(part, r_expr), type_here);
    return true;
}

bool trial::add_order(step& next) {
    const node& first = *child(next.part, r_field_name);
    order = {0, {}, has_literal(next.part, "desc"), !has_order()};
    for (const node& part : children(next.part)) {
        if (part.type != r_field_name) continue;
        const u64 key = shown.index_of(part);
        if (key >= own) return false;
        if (&part == &first)
            order.by = shown.columns[key].stored;
        else
            order.is_only_key = false;
    }
    orders.steps.push_back(&next);
    shown.add_named(next.part, own, orders.columns);
    return true;
}

// Behind it the rows have the columns of their partners, too.
bool trial::add_join(const step& join, bool& is_sure) {
    const node& select = *child(join.part, r_select_one);
    const node& mine = *child(join.part, r_field_name);
    const tab* other = table_in(database, select);
    const u64 key = shown.index_of(mine);
    if (!other || key == dataset::npos) return false;
    result_columns theirs;
    const bool are_known =
        !child(select, r_dataset_post) && theirs.read(*child(select, r_exprs), *other, join.outer);
    const disk::val_info type = shown.columns[key].type();
    const disk::val_info their_type =
        are_known ? theirs.type_of(fot_name(next(mine, r_field_name))) : disk::val_info();
    // A text beside dates or times is refused when it can't be read as one.
    const bool may_be_text = !type.is_valid() || type.is_string();
    is_sure = !may_be_text || (their_type.is_valid() && !their_type.is_temporal());
    shown.add(theirs, are_known);
    return has_join = true;
}

first_wanted trial::first_in_order(u64 count) const {
    first_wanted out = order;
    out.descending = order.descending != wanted().from_end;
    out.count = has_order() && !order.by.length ? step::everything : count;
    return out;
}

// ---- What they leave

// A portion at a time, in small memory that is used again.
bool trial::add_passing(const adt::vector<part>& parts, const id_list& ids, u64& tried,
                        disk::portion needed, id_list& out) {
    id_list portion;
    adt::vector<u64> places;
    const auto [most, from_end] = needed;
    for (; tried < ids.size && out.size < most; tried += portion.size) {
        portion.resize(std::min<u64>({ids.size - tried, std::max(most, 4 * tried), rows_tested}));
        const u64 from = from_end ? ids.size - tried - portion.size : tried;
        std::copy_n(ids.begin() + from, portion.size, portion.begin());
        if (!run(parts, {most - out.size, from_end}, portion, places)) return false;
        if (from_end) std::reverse(places.begin(), places.end());
        for (const u64 i : places) out.push_back(portion[i]);
    }
    return true;
}

bool trial::keep_first(id_list& ids) {
    if (late.size) return keep_first_late(ids);
    const auto [most, from_end] = wanted();
    if (!has_order()) {
        ids.size = std::min(ids.size, most);
        if (from_end) std::reverse(ids.begin(), ids.end());  // the last one was tried first
    }
    // Of many rows, all are read in the time that it takes to put them in order twice.
    if (ids.size <= (most > rows_tested ? 4 * most : most)) return true;
    const u64 block = most + std::max<u64>(2 * most, rows_ordered);
    // The table is read from its beginning to its end: of a block of rows and the best before them
    // the best stay.
    const disk::row_order in_table = disk::in_order(ids);
    adt::vector<u64> best, left;
    for (const disk::row_pick* next = in_table.begin(); next != in_table.end();) {
        while (next != in_table.end() && best.size < block) best.push_back((next++)->at);
        disk_adt::sort_ids(best);  // of equal rows the first or the last one comes first
        if (!run(orders, wanted(), at(ids, best), left)) return false;
        best = at(best, left);
    }
    disk_adt::sort_ids(best);
    ids = at(ids, best);
    return true;
}

// Those for which the exists finds something, from the first one in the order on.
bool trial::keep_first_late(id_list& ids) {
    id_list in_order = ids, found;
    if (has_order()) {
        adt::vector<u64> places;
        if (!run(orders, {}, ids, places)) return false;
        in_order = at(ids, places);
    }
    u64 tried = 0;
    if (!add_passing(late, in_order, tried, wanted(), found)) return false;
    row_list passed(std::move(found));
    keep_in_order(passed, ids);
    return true;
}

bool trial::run(const adt::vector<part>& parts, disk::portion needed, const id_list& ids,
                adt::vector<u64>& places) {
    const auto needed_of = [&](u64 i) { return i + 1 < parts.size ? disk::portion() : needed; };
    if (!run(parts.size ? parts[0] : part(), needed_of(0), ids, places)) return false;
    adt::vector<u64> left;
    for (u64 i = 1; i < parts.size && places.size; ++i) {
        if (!run(parts[i], needed_of(i), at(ids, places), left)) return false;
        places = at(places, left);
    }
    return true;
}

// The places of the rows that stay, as the steps leave them.
bool trial::run(const part& some, disk::portion needed, const id_list& ids,
                adt::vector<u64>& places) {
    rows.clear();
    if (!select_exprs(exprs, {.table = &table, .ids = &ids}, rows, &some.columns)) return false;
    for (u64 i = 0; i < ids.size; ++i) rows.row_at(i).id = i;
    for (step* next : some.steps) {
        if (rows.empty()) break;  // a later step could be refused before an earlier one
        if (!next->run(rows, next == some.steps[some.steps.size - 1] ? needed : disk::portion()))
            return false;
    }
    places.size = 0;
    for (const dataset::row& row : rows.lines) places.push_back(row.id);
    return true;
}

}  // namespace vor::db::sql
