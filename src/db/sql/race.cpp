#include "db/sql/race.h"

#include <algorithm>

namespace vor::db::sql {

using disk::op_type;

namespace {

// Every round asks for so many times as many rows, as long as that is less than a part of the
// table.
constexpr u64 more_each_round = 4;
util::threshold part_of_table{"part of a table at which races end", 16, 1};

}  // namespace

util::threshold first_round{"rows in a race's first round", 64, 1};

// ---- all_of

void all_of::add(condition_ptr next) {
    is_chain = parts.size != 0;
    if (const value_range* range = next->as_range())
        for (const condition_ptr& part : parts)
            if (value_range* other = part->as_range(); other && other->join(*range)) return;
    parts.push_back(std::move(next));
}

bool all_of::settle() {
    id_list found;
    find(found);
    const bool any = found.size != 0;
    parts = {};
    parts.push_back(std::make_unique<row_list>(std::move(found)));
    return any;
}

bool all_of::find(id_list& out, u64 most) {
    if (most == everything && parts.size > 1)
        for (u64 few = first_round; few < table.rows() / part_of_table; few *= more_each_round)
            if (race(out, few)) return true;
    return race(out, most);
}

// One round. The first condition always has less than everything.
bool all_of::race(id_list& out, u64 most) {
    for (const condition_ptr& part : parts) {
        if (!part->find(out, most)) continue;
        if (is_chain && !std::is_sorted(out.begin(), out.end())) std::sort(out.begin(), out.end());
        keep_but(part.get(), out);
        return true;
    }
    return false;
}

void all_of::keep_but(const condition* known, id_list& ids) {
    for (const condition_ptr& part : parts)
        if (part.get() != known && ids.size) part->keep(ids);
}

bool all_of::looks_at_rows() const {
    return std::all_of(parts.begin(), parts.end(),
                       [](const condition_ptr& part) { return part->looks_at_rows(); });
}

// ---- The first rows of an order

void all_of::find_first(const first_wanted& first, id_list& out) {
    const value_range* const alone = is_chain ? nullptr : parts[0]->as_range();
    if (alone && !first.by.length) {
        for (u64 few = first.count; !alone->find_few({few}, out) && out.size < first.count;)
            few *= more_each_round;
        return;
    }
    const u64 many = first.by == disk::row_id_name ? 0 : table.rows() / part_of_table;
    for (u64 few = std::max<u64>(first_round, first.count + 1); few < many;
         few *= more_each_round) {
        if (race(out, few)) return;
        if (!looks_at_rows() || !walk(first, out, few)) continue;
        if (alone) alone->put_in_order(out);
        return;
    }
    find(out);
}

// Looks for them among so many rows that come first. False when others may belong to them.
bool all_of::walk(const first_wanted& first, id_list& out, u64 most) {
    out.resize(0);
    if (!first.by.length) {
        table.find_range_id(op_type::first_k, val(most), {}, out);
        const bool is_end = out.size < most;
        keep_but(nullptr, out);
        return is_end || out.size >= first.count;
    }
    const value_range whole(table, first.by, {});
    const value_range* way = &whole;
    for (const condition_ptr& part : parts)
        if (const value_range* range = part->as_range(); range && range->is_on(first.by))
            way = range;
    const bool is_end = way->find_few({most, first.descending}, out);
    if (out.size == 0) return is_end;
    id_list last;
    last.push_back(out[first.descending ? 0 : out.size - 1]);
    std::sort(out.begin(), out.end());
    keep_but(way, out);
    return is_end || (out.size >= first.count && are_before(last, first, out));
}

// Whether enough of the rows come before the last one that was looked at: others can have its
// value.
bool all_of::are_before(const id_list& last, const first_wanted& first, const id_list& ids) const {
    adt::vector<val> end, cells;
    if (!table.select_from_id(first.by, last, end) || !table.select_from_id(first.by, ids, cells))
        return false;
    const auto is_before = [&](const val& cell) {
        const i64 order = adt::order<val>::cmp(cell, end[0]);
        return first.descending ? order > 0 : order < 0;
    };
    return u64(std::count_if(cells.begin(), cells.end(), is_before)) >= first.count;
}

// ---- any_of

bool any_of::find(id_list& out, u64 most) {
    united_ids all;
    for (const condition_ptr& part : parts) {
        id_list found;
        if (!part->find(found, most)) return false;
        if (most != everything) most -= found.size;
        all.add(std::move(found));
    }
    out = all.take();
    return true;
}

void any_of::keep(id_list& ids) {
    united_ids all;
    if (looks_at_rows() && parts.size * ids.size < table.rows()) {
        for (const condition_ptr& part : parts) {
            id_list some = ids;
            part->keep(some);
            all.add(std::move(some));
        }
        ids = all.take();
        return;
    }
    id_list found, both;
    find(found, everything);
    tab::id_and(ids, found, both, false);
    ids.swap(both);
}

bool any_of::looks_at_rows() const {
    return std::all_of(parts.begin(), parts.end(),
                       [](const condition_ptr& part) { return part->looks_at_rows(); });
}

// ---- united_ids

void united_ids::add(id_list&& found) {
    lists.push_back(std::move(found));
    for (u64 n = ++count; n % 2 == 0; n /= 2) combine_last();
}

id_list united_ids::take() {
    while (lists.size > 1) combine_last();
    return lists.size ? std::move(lists[0]) : id_list();
}

void united_ids::combine_last() {
    id_list both;
    tab::id_or(lists[lists.size - 2], lists[lists.size - 1], both, false);
    lists[--lists.size - 1].swap(both);
}

}  // namespace vor::db::sql
