#include "db/sql/needed_rows.h"

#include <algorithm>

#include "db/sql/literals.h"
#include "db/sql/result_columns.h"
#include "db/sql/sure_expr.h"
#include "disk_adt/row_set.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::val;

namespace {

// Most steps let many rows pass, so that few rows decide.
util::threshold first_tried{"rows tried at first", 16, 3};
util::threshold rows_at_once{"rows tried at a time", 4096, 3};

// Whether a part gives other rows each time it runs: tried beforehand, it tells nothing.
bool is_random(const node& part) {
    return calls_function(part, "rand") ||
           any_within(part, [](const node& n) { return is_literal(n, "rand"); });
}

bool is_filter(const step& next) {
    return next.part.type >= r_line_inter_expr && next.part.type <= r_exists_expr;
}

// Steps, and the columns of the result that they name.
struct trial {
    std::vector<step*> steps;
    adt::vector<u64> columns;

    bool any() const { return !steps.empty(); }
};

struct search {
    bool find(id_list& out) {
        // A select that runs for each row of another finds few rows, mostly: only a "first 10"
        // tells enough to be worth a look at the steps.
        const auto may_tell = [this](const step& next) {
            return outer ? next.part.type == r_line_range_expr : is_filter(next);
        };
        if (std::none_of(steps.begin(), steps.end(), may_tell) || !shown.read(exprs, table, outer))
            return find_where(out);
        own_columns = shown.columns.size;
        const node& next = steps.front().part;
        if (next.type == r_line_range_expr) return find_places(next, out);
        if (next.type == r_line_inter_expr && !child(next, r_expr) && find_distinct(out))
            return true;
        return read_steps() ? find_enough(out) : find_where(out);
    }

    // Of a whole table no others are looked for.
    bool find_places(const node& range, id_list& out) {
        steps.pop_front();
        if (!child(where, r_where_cond)) {
            const auto [from, to] = places_of(range, table.rows());
            table.find_range_id(disk::op_type::range, val(from + 1), val(to), out);
            return true;
        }
        first.count = needed_by(range);
        if (!find_where(out)) return false;
        const auto [from, to] = places_of(range, out.size);
        std::copy(out.begin() + from, out.begin() + to, out.begin());
        out.resize(to - from);
        return true;
    }

    // An index has equal values side by side and the first row of each in front, so leaps from
    // value to value find what "all_each on distinct" leaves. Also when all values differ, that
    // takes less time than comparing them.
    bool find_distinct(id_list& out) {
        if (child(where, r_where_cond) || own_columns != 1 || !shown.columns[0].table ||
            !table.find_id(shown.columns[0].stored, disk::op_type::one_each, {}, {}, out))
            return false;
        disk_adt::sort_ids(out);
        steps.pop_front();
        return true;
    }

    // ---- What the steps do

    // Up to a "first 10"; without one only the filter in front. False when all rows have to be
    // read.
    bool read_steps() {
        const auto is_end = [](const step& next) { return next.wanted != everything; };
        const bool has_end = std::any_of(steps.begin(), steps.end(), is_end);
        for (step& next : steps) {
            if (!has_end || !read(next)) break;
            if (next.wanted == everything) continue;
            // So many would take longer to find and put in order twice than all take to read.
            const bool are_many = next.wanted > rows_at_once && next.wanted > table.rows() / 8;
            if (are_many && tests.any() && orders.any()) break;
            wanted = next.wanted;
            // A select in the condition should run once, and what is random finds others each time.
            const auto is_select = [](const node& n) { return n.type == r_select; };
            const bool runs_once =
                tests.any() && (any_within(where, is_select) || is_random(where));
            const bool has_order = !orders.any() || first.by.length;
            if (has_order && !runs_once && !fallible) first.count = tests.any() ? few() : wanted;
            return true;
        }
        tests = orders = {};
        fallible = false;
        return steps.front().part.type == r_line_inner_expr && read(steps.front()) &&
               tests.columns.size * 2 <= own_columns;
    }

    // False when it can't be tried.
    bool read(step& next) {
        const node& part = next.part;
        if (is_random(part)) return false;
        if (part.type == r_order) return read_order(next);
        const auto type_here = [&](const xstring& name) { return shown.type_of(name); };
        const node* select = child(part, r_select);
        bool may_fail = false;
        bool ends = false;
        switch (part.type) {
            case r_line_inner_expr:
                if (!suits_each(part)) return false;
                may_fail = !never_fails(*child(part, r_expr), type_here);
                break;
            case r_exists_expr:  // it says why a row fails, up to the last one wanted
                may_fail = !never_fails(*select, table_in(database, *select->first()), type_here);
                ends = next.wanted != everything;
                break;
            case r_expand_h:
                if (fallible || !read_join(part, may_fail)) return false;
                break;
            default:
                return false;
        }
        // What is said first depends on the order of rows and steps.
        if (may_fail && (fallible || orders.any())) return false;
        fallible |= may_fail && !ends;
        tests.steps.push_back(&next);
        add_names(part, tests.columns);
        return true;
    }

    bool read_order(step& next) {
        first = {first.count, {}, has_literal(next.part, "desc"), !orders.any()};
        u64 known = 0;
        for (const node& part : children(next.part)) {
            if (part.type != r_field_name) continue;
            const u64 key = shown.index_of(part);
            if (key >= own_columns) return false;
            if (!known++) first.by = shown.columns[key].stored;
            orders.columns.push_back(key);
        }
        first.is_only_key &= known == 1;
        orders.steps.push_back(&next);
        return true;
    }

    // Behind it the rows have the columns of their partners, too.
    bool read_join(const node& join, bool& may_fail) {
        const node& select = *child(join, r_select_one);
        const node& mine = *child(join, r_field_name);
        const tab* other = table_in(database, select);
        const u64 key = shown.index_of(mine);
        if (!other || key == dataset::npos) return false;
        result_columns theirs;
        const bool are_known =
            !child(select, r_dataset_post) && theirs.read(*child(select, r_exprs), *other, outer);
        const disk::val_info type = shown.columns[key].type();
        const disk::val_info their_type =
            are_known ? theirs.type_of(fot_name(next(mine, r_field_name))) : disk::val_info();
        const bool may_be_text = !type.is_valid() || type.is_string();
        may_fail = may_be_text && (!their_type.is_valid() || their_type.is_temporal());
        shown.add(theirs, are_known);
        return true;
    }

    // Adds those of the table's columns that a part names.
    void add_names(const node& part, adt::vector<u64>& out) const {
        for (const node& inner : children(part)) add_names(inner, out);
        if (part.type != r_field_name) return;
        const xstring name = fot_name(part);
        for (u64 c = 0; c < own_columns; ++c)
            if (stored_name(shown.names.names[c]) == name &&
                std::find(out.begin(), out.end(), c) == out.end())
                out.push_back(c);
    }

    // ---- The search

    bool find_enough(id_list& out) {
        if (!tests.any()) return find_where(out) && keep_first(out);
        id_list ids;
        for (u64 tried = 0;;) {
            ids.resize(0);
            if (!find_where(ids)) return false;
            const bool are_all = first.got_all || ids.size < first.count;
            if (are_all && ids.size <= few()) {
                out.swap(ids);
                return true;
            }
            // In an order new ones stand between those that were tried: all are tried anew.
            if (orders.any() && !(are_all && tried == ids.size)) out.size = tried = 0;
            if (!add_passing(ids, tried, out)) return false;
            if (are_all || out.size >= wanted) return keep_first(out);
            // This is worth it for a small part of the table only.
            const u64 more = times_more(out.size);
            const bool is_small = !orders.any() || ids.size <= table.rows() / more / more;
            first.count = is_small ? ids.size * more : everything;
        }
    }

    // How many times more rows are tried when so many have passed.
    u64 times_more(u64 passed) const { return std::clamp<u64>(3 * wanted / (passed + 1), 2, 16); }

    // So many rows are read without a try, or tell whether many pass.
    u64 few() const {
        return wanted == everything ? rows_at_once : std::max<u64>(first_tried, wanted);
    }

    bool find_where(id_list& out) const {
        return select_where(database, &table, &where, out, outer,
                            first.count == everything ? nullptr : &first);
    }

    // Leaves the first ones in the order that the steps give them, but where they stand. Of a block
    // of rows and the best before them the best stay, in small memory. Rows that lie all over the
    // table are read at once, in half the time.
    bool keep_first(id_list& ids) {
        if (ids.size <= wanted) return true;
        if (!orders.any()) {
            ids.size = wanted;
            return true;
        }
        // Each block waits for others who read the same columns, and one from all over the table
        // takes long: so there are few.
        const u64 scattered = std::is_sorted(ids.begin(), ids.end()) ? 0 : ids.size / 2;
        const u64 block = wanted + std::max<u64>({wanted * 2, rows_at_once * 16, scattered});
        id_list best;
        for (u64 at = 0; at < ids.size;) {
            while (at < ids.size && best.size < block) best.push_back(ids[at++]);
            if (!run(orders, wanted, best)) return false;
        }
        ids.swap(best);
        return true;
    }

    // Adds the rows that pass all filters and joins: as many as are wanted, when no others can come
    // before them.
    bool add_passing(const id_list& ids, u64& tried, id_list& out) {
        const bool may_end = !orders.any() && !fallible;
        id_list some;
        while (tried < ids.size && !(may_end && out.size >= wanted)) {
            const u64 portion = tried ? tried * times_more(out.size) : few();
            some.resize(std::min<u64>({ids.size - tried, portion, rows_at_once}));
            std::copy_n(ids.begin() + tried, some.size, some.begin());
            tried += some.size;
            if (!run(tests, may_end ? wanted - out.size : everything, some)) return false;
            for (const u64 id : some) out.push_back(id);
            if (wanted == everything && tried == few() && out.size > tried / 4) {
                out = ids;  // when most pass, all are read at once
                return true;
            }
        }
        return true;
    }

    // Of the rows those stay that the steps leave, but in the order they had.
    bool run(const trial& some, u64 most, id_list& ids) {
        if (!read_values(some.columns, ids)) return false;
        for (u64 i = 0; i < ids.size; ++i) rows.row_at(i).id = i;
        for (step* next : some.steps)
            if (!next->run(rows, next == some.steps.back() ? most : everything)) return false;
        id_list places;
        for (const dataset::row& row : rows.lines) places.push_back(row.id);
        disk_adt::sort_ids(places);
        for (u64 i = 0; i < places.size; ++i) ids[i] = ids[places[i]];
        ids.size = places.size;
        return true;
    }

    // So much of the result for these rows.
    bool read_values(const adt::vector<u64>& some, const id_list& ids) {
        disk::name_list stored;
        rows.names.size = 0;
        for (const u64 c : some) {
            rows.names.push_back(shown.names.names[c]);
            if (shown.columns[c].table) stored.push_back(shown.columns[c].stored);
        }
        if (some.size && stored.size == some.size) return table.select_from_id(stored, ids, rows);
        rows.resize(ids.size, some.size);
        for (u64 c = 0; c < some.size; ++c) {
            dataset::col values;
            if (!eval_expr(*shown.columns[some[c]].expr, {.table = &table, .ids = &ids}, values))
                return false;
            for (u64 r = 0; r < ids.size; ++r)
                rows.row_at(r).values[c] = std::move(values.values[r]);
        }
        return true;
    }

    static constexpr u64 everything = step::everything;

    disk::db& database;
    const tab& table;
    const node& exprs;
    const node& where;
    const row_scope* const outer;
    step_list& steps;

    result_columns shown = {};  // in front of the steps, then behind those that were read
    u64 own_columns = 0;        // so many of them come from the table
    trial tests = {};           // filters and joins
    trial orders = {};
    u64 wanted = everything;            // so many of the rows that they leave are wanted
    first_wanted first = {everything};  // so many are tried, in the last order
    bool fallible = false;              // one of the tests may have something to say at a later row
    dataset rows = {};                  // that the steps are tried on
};

}  // namespace

bool find_needed_rows(disk::db& database, const tab& table, const node& select_one,
                      const row_scope* outer, step_list& steps, id_list& out) {
    const node& exprs = *child(select_one, r_exprs);
    const node& where = *child(select_one, r_where);
    return search{database, table, exprs, where, outer, steps}.find(out);
}

}  // namespace vor::db::sql
