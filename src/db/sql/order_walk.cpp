#include "db/sql/order_walk.h"

#include "disk_adt/row_set.h"

namespace vor::db::sql {

using disk::op_type;

order_walk::order_walk(const tab& table, all_of& conditions, const first_wanted& first)
    : table(table),
      conditions(conditions),
      first(first),
      own(first.by.length ? conditions.range_on(first.by) : conditions.alone()),
      way(own ? *own : value_range(table, first.by, {})),
      is_free(conditions.size() == (own ? 1 : 0)) {}

void order_walk::find(id_list& out) {
    if (first.by == disk::row_id_name) return void(conditions.find(out));
    if (is_free) {
        for (u64 most = first.count; most < table.rows(); most *= 4)
            if (look_at(most, out)) return;
        return void(conditions.find(out));
    }
    conditions.find_stretch(false, rows);
    if (race(out)) return;
    // All is read now, unless a column that counts up tells where the rows begin.
    const bool learns = race_rounds(table) && !rows.is_part();
    if (!(learns && conditions.find_stretch(true, rows) && race(out))) conditions.find(out);
}

bool order_walk::race(id_list& out) {
    const auto walk = [&](u64 most) {
        if (most <= first.count || !conditions.looks_at_rows() || !look_at(most, out)) return false;
        if (const value_range* order = conditions.alone()) order->put_in_order(out);
        return true;
    };
    const bool is_near = rows.is_part();  // where they begin, some of them are likely to be
    for (race_rounds few(table); few; few.next()) {
        if (is_near && walk(few.rows)) return true;
        if (conditions.find(out, few.rows)) return true;
        if (!is_near && walk(few.rows / 4)) return true;  // rows take longer than ids
    }
    return false;
}

// Among so many rows that come first. False when there may be others that come before the last one
// wanted; out is of no use then.
bool order_walk::look_at(u64 most, id_list& out) {
    out.resize(0);
    if (!first.by.length) return look_at_first(most, out);
    if (way.find_few({most, first.descending}, out)) {
        keep(out);
        return true;
    }
    return out.size && add_equal(most, out);
}

// Without an order.
bool order_walk::look_at_first(u64 most, id_list& out) {
    if (own) return way.find_few({most}, out) || out.size >= first.count;
    table.find_range_id(op_type::first_k, val(most), val(rows.first), out);
    const bool is_end = out.size < most || out[out.size - 1] >= rows.last;
    return keep(out) || is_end;
}

// Others can have the value of the last row. Of equal ones an order shows those first that the walk
// meets last: a portion from that end tells them, also when they are many.
bool order_walk::add_equal(u64 most, id_list& out) {
    id_list last, equal, both;
    adt::vector<val> cell;
    last.push_back(out[first.descending ? 0 : out.size - 1]);
    if (!table.select_from_id(first.by, last, cell)) return false;
    const val& v = cell[0];
    value_range same(table, first.by, {&v, &v});
    same.stay_between(rows);
    const u64 wanted = is_free && !first.is_only_key ? condition::everything : most;
    if (same.find_few({wanted, !first.descending}, equal)) {
        tab::id_or(out, equal, both, false);
        out.swap(both);
        return keep(out);
    }

    value_range before = way;
    before.join({table, first.by,
                 first.descending ? disk::bounds<val>{.lo = &v, .above_lo = true}
                                  : disk::bounds<val>{.hi = &v, .below_hi = true}});
    before.find_few({most, first.descending}, out);
    if (keep(out)) return true;
    if (!first.is_only_key) return false;
    const value_range* const order = conditions.alone();
    if (order && order != own) {
        order->find_few({most, !first.descending}, equal);
        disk_adt::sort_ids(equal);
        same.keep(equal);
    } else {
        keep(equal);
    }
    tab::id_or(out, equal, both, true);
    out.swap(both);
    return out.size >= first.count;
}

// Leaves the rows that fulfil the conditions, in the order of their ids. Answers whether they are
// enough.
bool order_walk::keep(id_list& ids) {
    disk_adt::sort_ids(ids);
    conditions.keep_but(own, ids);
    return ids.size >= first.count;
}

}  // namespace vor::db::sql
