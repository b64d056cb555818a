#include "db/sql/order_walk.h"

#include <cmath>

#include "disk_adt/row_set.h"

namespace vor::db::sql {

using disk::op_type;

order_walk::order_walk(const tab& table, all_of& conditions, const top_n& top)
    : table(table),
      conditions(conditions),
      top(top),
      result_order(conditions.ordered_by()),
      fulfilled(top.by.length ? conditions.range_on(top.by) : result_order),
      way(fulfilled ? *fulfilled : value_range(table, top.by, {})),
      tests_rows(conditions.size() > (fulfilled ? 1 : 0)) {}

bool order_walk::find(id_list& out) {
    if (top.by == disk::row_id_name) return find_all(out);
    if (!tests_rows) {
        for (u64 most = top.count; most < table.rows(); most *= 4)
            if (look_at(most, out)) return got_all;
        return find_all(out);
    }
    conditions.find_stretch(false, stretch);
    if (race(out)) return got_all;
    if (!conditions.uses_index())  // they would read whole columns: a longer walk is faster
        for (u64 most = 4 * top.count; most < race_rounds(table).end; most *= 4)
            if (walk(most, out)) return got_all;
    // Now all rows that fulfil the conditions are found, unless a column that counts up from row to
    // row tells where to begin.
    const bool learns = race_rounds(table) && !stretch.is_part();
    if (learns && conditions.find_stretch(true, stretch) && race(out)) return got_all;
    return find_all(out);
}

bool order_walk::find_all(id_list& out, u64 most) {
    return got_all = conditions.find(out, most);
}

bool order_walk::race(id_list& out) {
    const bool is_near = stretch.is_part();  // the walk is likely to meet matching rows soon
    for (race_rounds few(table); few; few.next()) {
        const u64 most = is_near ? few.rows : few.rows / 4;  // rows take longer than ids
        const bool may_do = most > top.count;
        if (is_near && may_do && walk(most, out)) return true;
        if (find_all(out, few.rows)) return true;
        if (!is_near && may_do && walk(most, out)) return true;
    }
    return race_rounds(table) && walk_far(out);
}

// For a "first 5000": the share of some rows that fulfils the conditions tells how far the walk
// must go. It pays if it meets fewer rows than fulfil them in the whole table.
bool order_walk::walk_far(id_list& out) {
    const u64 some = std::sqrt(table.rows());
    if (walk(some, out)) return true;
    const double passing = (out.size - 2 * std::sqrt(out.size)) / some;
    const double needed = top.count / passing;
    return passing > 0 && needed < passing * table.rows() && walk(needed, out);
}

bool order_walk::walk(u64 most, id_list& out) {
    if (!conditions.looks_at_rows() || !look_at(most, out)) return false;
    if (result_order) result_order->put_in_order(out);
    return true;
}

// Looks for the top rows among the first `most` on the way. False when later ones may belong to
// them; out is then incomplete.
bool order_walk::look_at(u64 most, id_list& out) {
    out.resize(0);
    if (!top.by.length) return look_without_order(most, out);
    got_all = way.find_few({most, top.descending}, out);
    if (!got_all && (!out.size || !add_equal(most, out))) return false;
    return keeps_enough(out) || got_all;
}

// Without an order by: the rows of a single range, or of the whole table.
bool order_walk::look_without_order(u64 most, id_list& out) {
    if (fulfilled) {
        got_all = way.find_few({most, top.descending}, out);
        return got_all || out.size >= top.count;
    }
    if (const value_range* single = conditions.single_value()) {  // its rows come by id, too
        value_range same = *single;
        same.stay_between(stretch);
        got_all = same.find_few({most, top.descending}, out);
    } else if (top.descending) {
        const u64 behind = stretch.last + 1;  // 0 where the stretch has no end: no limit
        table.find_range_id(op_type::last_k, val(most), val(behind), out);
        got_all = out.size < most || out[0] <= stretch.first;
    } else {
        table.find_range_id(op_type::first_k, val(most), val(stretch.first), out);
        got_all = out.size < most || out[out.size - 1] >= stretch.last;
    }
    return keeps_enough(out) || got_all;
}

// The walk has stopped at a row with a == 7, and more of these may follow. Among equal rows, an
// order shows first those that the walk meets last (db/val_sort.h): out needs all of them or, if
// there are many, some from that end. Returns false when the value can't be read.
bool order_walk::add_equal(u64 most, id_list& out) {
    id_list last, equal, both;
    adt::vector<val> cell;
    last.push_back(out[top.descending ? 0 : out.size - 1]);
    if (!table.select_from_id(top.by, last, cell)) return false;
    const val& v = cell[0];
    value_range same(table, top.by, {&v, &v});
    same.stay_between(stretch);
    const bool needs_all = top.keys > 1;  // a second key can put any of them first
    const u64 wanted = needs_all && !tests_rows ? condition::everything : most;
    if (!same.find_few({wanted, !top.descending}, equal)) {
        find_before(v, most, out);  // without the equal rows that the order shows last
        if (needs_all) return true;
        // where b > 5: the last ones by b
        if (result_order && result_order != fulfilled && !result_order->has_one_value()) {
            result_order->find_few({most, !top.descending}, equal);
            disk_adt::sort_ids(equal);
            same.keep(equal);
        }
    }
    tab::id_or(out, equal, both, false);
    out.swap(both);
    return true;
}

// The rows that the walk meets before those with the value v.
void order_walk::find_before(const val& v, u64 most, id_list& out) const {
    value_range before = way;
    before.intersect({table, top.by,
                      top.descending ? disk::bounds<val>{.lo = &v, .above_lo = true}
                                     : disk::bounds<val>{.hi = &v, .below_hi = true}});
    before.find_few({most, top.descending}, out);
}

// Keeps the rows that fulfil the conditions, sorted by id. Returns whether they are enough.
bool order_walk::keeps_enough(id_list& ids) {
    disk_adt::sort_ids(ids);
    conditions.keep_by_others(fulfilled, ids);
    return ids.size >= top.count;
}

}  // namespace vor::db::sql
