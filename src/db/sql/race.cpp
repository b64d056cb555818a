#include "db/sql/race.h"

#include <algorithm>

#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

util::threshold first_round{"rows in a race's first round", 64, 1};
util::threshold part_of_table{"part of a table at which races end", 16, 1};

bool look_at_rows(const adt::vector<condition_ptr>& parts) {
    return std::all_of(parts.begin(), parts.end(),
                       [](const condition_ptr& part) { return part->looks_at_rows(); });
}

}  // namespace

race_rounds::race_rounds(const tab& table) : rows(first_round), end(table.rows() / part_of_table) {}

// ---- all_of

void all_of::add(condition_ptr next) {
    is_chain = parts.size != 0;
    if (const value_range* range = next->as_range())
        for (const condition_ptr& part : parts)
            if (value_range* other = part->as_range(); other && other->intersect(*range)) return;
    parts.push_back(std::move(next));
}

void all_of::add(all_of&& others) {
    for (condition_ptr& part : others.parts) add(std::move(part));
    is_chain |= others.is_chain;
}

bool all_of::settle() {
    id_list found;
    find(found);
    const bool any = found.size != 0;
    parts = {};
    add(std::make_unique<row_list>(std::move(found)));
    return any;
}

bool all_of::find(id_list& out, u64 most) {
    const auto find_few = [&](u64 few) { return one_round(out, few) || find_candidates(out, few); };
    if (most == everything && (parts.size > 1 || candidates)) {
        for (race_rounds few(table); few; few.next())
            if (find_few(few.rows)) return true;
        // What the statement does next costs far more per row than finding its id.
        if (candidates && find_few(table.rows() / 4)) return true;
        // However many rows a == 1 finds, that is faster than a != 1, which reads the whole column.
        if (one_round(out, table.rows() + 1)) return true;
    }
    if (parts.size == 0) return table.all_id(out), true;
    return one_round(out, most);
}

// With `everything` for most, the first condition always succeeds.
bool all_of::one_round(id_list& out, u64 most) {
    for (const condition_ptr& part : parts) {
        if (!part->find(out, most)) continue;
        if (is_chain) disk_adt::sort_ids(out);
        keep_by_others(part.get(), out);
        return true;
    }
    return false;
}

void all_of::keep_by_others(const condition* fulfilled, id_list& ids) {
    for (const condition_ptr& part : parts)
        if (part.get() != fulfilled && ids.size) part->keep(ids);
}

bool all_of::find_stretch(bool learn, disk::row_stretch& out) const {
    disk::row_stretch all;
    for (const condition_ptr& part : parts) {
        disk::row_stretch ids;
        const value_range* range = part->as_range();
        if (!range || !range->find_stretch(learn, ids)) continue;
        all.first = std::max(all.first, ids.first);
        all.last = std::min(all.last, ids.last);
    }
    if (!all.is_part()) return false;
    out = all;
    return true;
}

const value_range* all_of::range_on(const xstring& column) const {
    for (const condition_ptr& part : parts)
        if (const value_range* range = part->as_range(); range && range->is_on(column))
            return range;
    return nullptr;
}

const value_range* all_of::single_value() const {
    for (const condition_ptr& part : parts)
        if (const value_range* range = part->as_range(); range && range->has_one_value())
            return range;
    return nullptr;
}

const value_range* all_of::ordered_by() const {
    return is_chain || !parts.size ? nullptr : parts[0]->ordered_by();
}

bool all_of::looks_at_rows() const {
    return look_at_rows(parts);
}

bool all_of::uses_index() const {
    return std::any_of(parts.begin(), parts.end(),
                       [](const condition_ptr& part) { return part->uses_index(); });
}

// ---- Candidates

void all_of::look_among(all_of& those) {
    if (looks_at_rows()) candidates = &those;
}

bool all_of::find_candidates(id_list& out, u64 most) {
    if (!candidates || !candidates->find(out, most)) return false;
    disk_adt::sort_ids(out);
    keep(out);
    if (const value_range* order = ordered_by()) order->put_in_order(out);
    return true;
}

void keep_in_order(condition& wanted, id_list& ids) {
    if (std::is_sorted(ids.begin(), ids.end())) return wanted.keep(ids);
    id_list kept = ids;
    std::sort(kept.begin(), kept.end());
    wanted.keep(kept);
    const auto is_dropped = [&](u64 id) {
        return !std::binary_search(kept.begin(), kept.end(), id);
    };
    ids.size = std::remove_if(ids.begin(), ids.end(), is_dropped) - ids.begin();
}

// ---- any_of

namespace {

// Looking at the newest rows is usually enough.
bool finds_any(const tab& table, condition& part) {
    id_list some;
    table.find_range_id(disk::op_type::last_k, disk::val(u64{first_round}), disk::val(u64{0}),
                        some);
    part.keep(some);
    if (!some.size) part.find(some, condition::everything);
    return some.size;
}

}  // namespace

bool any_of::find(id_list& out, u64 most) {
    if (found_before.size > most) return false;
    if (most != everything) most -= found_before.size;
    united_ids all;
    all.add(std::move(found_before));
    for (; asked < parts.size; ++asked) {
        id_list found;
        if (!parts[asked]->find(found, most)) {
            found_before = all.take();
            return false;
        }
        if (most != everything) most -= found.size;
        all.add(std::move(found));
    }
    asked = 0;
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
    condition::keep(ids);
}

bool any_of::looks_at_rows() const {
    return look_at_rows(parts);
}

// If only one part finds rows, they come in its order, otherwise in id order.
const value_range* any_of::ordered_by() const {
    // Each is asked once: in nested parentheses every level would double the work.
    adt::vector<const value_range*> orders;
    for (const condition_ptr& part : parts) orders.push_back(part->ordered_by());
    const auto is_order = [](const value_range* by) { return by && !by->has_one_value(); };
    if (std::none_of(orders.begin(), orders.end(), is_order)) return nullptr;
    u64 only = parts.size;
    for (u64 i = 0; i < parts.size; ++i) {
        if (!finds_any(table, *parts[i])) continue;
        if (only != parts.size) return nullptr;
        only = i;
    }
    return only != parts.size ? orders[only] : nullptr;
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
