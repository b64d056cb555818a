#include "db/sql/steps.h"

#include <algorithm>
#include <optional>

#include "db/key_table.h"
#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/sure_expr.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::col_op;
using disk::val;
using col = dataset::col;

namespace {

// False when one of the names is no column.
bool columns_of(const dataset& set, const node& list, adt::vector<u64>& out) {
    for (const node& part : children(list)) {
        if (part.type != r_field_name) continue;
        out.push_back(0);
        if (!find_column(set, part, out[out.size - 1])) return false;
    }
    return true;
}

// Of the ordered rows only those wanted stay. The last ones are the first of the opposite order,
// which is exactly the reverse.
bool eval_order(const node& order, dataset& set, disk::portion wanted) {
    if (has_literal(order, "rand")) {
        set.shuffle();
        return true;
    }
    adt::vector<u64> keys;
    if (!columns_of(set, order, keys)) return false;
    set.order_by(keys, has_literal(order, "desc") != wanted.from_end, wanted.most);
    if (wanted.from_end) std::reverse(set.lines.begin(), set.lines.end());
    return true;
}

bool eval_project(const node& project, dataset& set) {
    adt::vector<u64> columns;
    if (!columns_of(set, project, columns)) return false;
    set.project(columns, has_literal(project, "except"));
    return true;
}

bool eval_rename(const node& rename, dataset& set) {
    const node& from = *child(rename, r_field_name);
    u64 column;
    if (!find_column(set, from, column)) return false;
    set.names[column] = fot_name(next(from, r_field_name));
    return true;
}

bool eval_agn_expr(const node& assignment, dataset& set) {
    u64 column;
    if (!find_column(set, *child(assignment, r_field_name), column)) return false;
    if (set.empty()) return true;
    col values;
    const row_source rows{.set = &set, .to = set.rows()};
    return eval_expr(*child(assignment, r_expr), rows, values) &&
           set.recompute(operator_of(assignment), column, values);
}

bool eval_recompute(const node& recompute, dataset& set) {
    for (const node& part : children(recompute))
        if (part.type == r_agn_expr && !eval_agn_expr(part, set)) return false;
    return true;
}

// One row for each run of equal keys: the keys and the expression's one value.
bool eval_group(const node& group, dataset& set) {
    adt::vector<u64> keys;
    if (!columns_of(set, group, keys)) return false;
    adt::vector<u64> ends;
    set.group_by(keys, ends);

    const node& expr = *child(group, r_expr);
    dataset out;
    out.resize(ends.size, keys.size + 1);
    for (u64 g = 0; g < ends.size; ++g) {
        const row_source rows{.set = &set, .from = g ? ends[g - 1] : 0, .to = ends[g]};
        col total;
        if (!eval_expr(expr, rows, total)) return false;
        if (total.rows() != 1)
            return util::refuse("group needs one value for each group, as sum(a) is.\n");
        dataset::row& line = out.row_at(g);
        line.id = total.ids[0];
        for (u64 k = 0; k < keys.size; ++k) line.values[k] = set.row_at(rows.from).values[keys[k]];
        line.values[keys.size] = std::move(total.values[0]);
    }
    for (const node& part : children(group))
        if (part.type == r_field_name) out.names.push_back(fot_name(part));
    out.names.push_back(name_of_expr(expr));
    set = std::move(out);
    return true;
}

// ---- filters

// The rows that stay, in their order.
class kept_rows {
public:
    explicit kept_rows(dataset& set) : set(set) { rows.reserve_raw(set.rows()); }

    void add(u64 row) { rows.push_back(row); }
    u64 count() const { return rows.size; }
    const u64* begin() const { return rows.begin(); }
    const u64* end() const { return rows.end(); }
    void reverse() { std::reverse(rows.begin(), rows.end()); }
    // Drops the others.
    bool apply() {
        for (u64 i = 0; i < rows.size; ++i) set.row_at(i) = set.row_at(rows[i]);
        set.lines.size = rows.size;
        return true;
    }

private:
    dataset& set;
    adt::vector<u64> rows;
};

enum class verdict { no, yes, failed };

bool is_true(const val& v) {
    if (v.info() == disk::column_type<u8>::info) return u8(v) == 1;
    return u64(val::val_x2u64(v, true)) == 1;
}

// The condition for one row. Columns of another row, if one is given, have a "_" in front.
verdict test(const node& condition, const dataset& set, u64 row, const u64* other = nullptr) {
    const row_scope mine{set, row};
    const row_scope theirs{set, other ? *other : 0, true, &mine};
    const row_source rows{
        .set = &set, .from = row, .to = row + 1, .scope = other ? &theirs : &mine};
    col result;
    if (!eval_expr(condition, rows, result)) return verdict::failed;
    return is_true(result.val_at(0)) ? verdict::yes : verdict::no;
}

bool eval_quietly(const node& condition, const row_source& rows, col& out) {
    const util::muted quiet;
    return eval_expr(condition, rows, out);
}

// A block of rows at once, which takes a quarter of the time, or where that doesn't work row by
// row.
bool eval_inner(const node& condition, dataset& set) {
    constexpr u64 block_rows = 1024;
    const bool in_blocks = suits_each(condition);
    kept_rows kept(set);
    for (u64 row = 0; row < set.rows();) {
        const u64 from = row, to = std::min(from + block_rows, set.rows());
        const row_source block{.set = &set, .from = from, .to = to, .each = true};
        col results;
        const bool done = in_blocks && eval_quietly(condition, block, results);
        for (; row < to; ++row) {
            const verdict v = !done                                 ? test(condition, set, row)
                              : is_true(results.val_at(row - from)) ? verdict::yes
                                                                    : verdict::no;
            if (v == verdict::failed) return false;
            if (v == verdict::yes) kept.add(row);
        }
    }
    return kept.apply();
}

// Each row beside the one before it, whether that stays or not.
bool eval_adj(const node& condition, dataset& set) {
    kept_rows kept(set);
    for (u64 row = 0; row < set.rows(); ++row) {
        const u64 before = row - 1;
        const verdict v = row ? test(condition, set, row, &before) : verdict::yes;
        if (v == verdict::failed) return false;
        if (v == verdict::yes) kept.add(row);
    }
    return kept.apply();
}

// Each row beside every one that stayed before it.
bool eval_all_each(const node& condition, dataset& set) {
    kept_rows kept(set);
    for (u64 row = 0; row < set.rows(); ++row) {
        verdict v = verdict::yes;
        for (const u64& other : kept) {
            v = test(condition, set, row, &other);
            if (v == verdict::failed) return false;
            if (v == verdict::no) break;
        }
        if (v == verdict::yes) kept.add(row);
    }
    return kept.apply();
}

// Of equal rows the first stays. Rows with a NULL or NaN equal nothing.
bool drop_repeated(dataset& set) {
    disk::key_table known(set.cols());
    kept_rows kept(set);
    for (u64 i = 0; i < set.rows(); ++i) {
        const dataset::row& row = set.row_at(i);
        const bool repeated = known.find_or_add(row.values.data, i) != disk::key_table::none;
        if (!repeated || !row.val_all_eq(row)) kept.add(i);
    }
    return kept.apply();
}

bool eval_line_range(const node& filter, dataset& set) {
    const auto [from, to] = places_of(filter, set.rows());
    set.range(from + 1, to);
    return true;
}

// Rows for which the nested select finds something, or with "not" nothing; never one for which it
// fails. Ends when those wanted are found.
bool eval_exists(step& exists, dataset& set, disk::portion wanted) {
    const bool has_any = !has_literal(exists.part, "not");
    const node& select = *child(exists.part, r_select);
    kept_rows kept(set);
    const u64 said = util::lines_said();
    std::optional<util::muted> told;
    if (exists.has_told) told.emplace();
    for (u64 i = 0; i < set.rows() && kept.count() < wanted.most; ++i) {
        const u64 row = wanted.from_end ? set.rows() - 1 - i : i;
        const row_scope scope{set, row};
        bool found;
        if (!finds_rows(exists.database, select, &scope, found)) {
            if (!told) told.emplace();
        } else if (found == has_any) {
            kept.add(row);
        }
    }
    exists.has_told |= said != util::lines_said();
    if (wanted.from_end) kept.reverse();
    return kept.apply();
}

// A "first 10" behind it might as well stand in front, where it saves more work.
bool changes_only_columns(const node& part) {
    return part.type == r_project || part.type == r_rename;
}

bool eval_union(const step& next, dataset& set) {
    dataset other;
    if (!eval_select(next.database, *child(next.part, r_select_one), other, next.outer))
        return false;
    return set.join_v(std::move(other)) || util::refuse("union of rows with different types.\n");
}

}  // namespace

disk::portion needed_by(const node& part) {
    if (part.type != r_line_range_expr) return {};
    const auto [from, to] = places_of(part, step::everything);
    const bool from_end = has_literal(part, "last");
    const u64 most = from_end ? to - from : to;
    // In front of a "first 0" the steps run all the same.
    return most ? disk::portion{most, from_end} : disk::portion();
}

step_list steps_of(disk::db& database, const node& select, const row_scope* outer) {
    step_list out;
    const auto add = [&](const node& part) {
        auto at = out.end();
        if (part.type == r_line_range_expr)
            while (at != out.begin() && changes_only_columns(std::prev(at)->part)) --at;
        if (at != out.begin()) std::prev(at)->wanted = needed_by(part);
        out.insert(at, {database, outer, part});
    };
    const node* into = nullptr;  // of what the first part leaves
    for (const node& part : children(select)) {
        if (part.type == r_select_one) out = steps_of(database, part, outer);
        if (part.type == r_into_expr) into = &part;
        if (part.type == r_expand_h || part.type == r_expand_v || part.type == r_export) add(part);
        if (part.type != r_dataset_post) continue;
        const node& post = *part.first();
        add(post.type == r_filter ? *post.first() : post);
    }
    if (into) add(*into);
    return out;
}

bool step::run(dataset& set, disk::portion needed) {
    const node* condition = child(part, r_expr);
    switch (part.type) {
        case r_order:
            return eval_order(part, set, needed);
        case r_line_inter_expr:
            return condition ? eval_all_each(*condition, set) : drop_repeated(set);
        case r_line_adj_expr:
            return eval_adj(*condition, set);
        case r_line_inner_expr:
            return eval_inner(*condition, set);
        case r_line_range_expr:
            return eval_line_range(part, set);
        case r_exists_expr:
            return eval_exists(*this, set, needed);
        case r_group:
            return eval_group(part, set);
        case r_recompute:
            return eval_recompute(part, set);
        case r_project:
            return eval_project(part, set);
        case r_rename:
            return eval_rename(part, set);
        case r_expand_h:
            if (!partners) partners = std::make_unique<join_partners>(database, part, outer);
            return partners->join(set);
        default:
            return eval_union(*this, set);
    }
}

}  // namespace vor::db::sql
