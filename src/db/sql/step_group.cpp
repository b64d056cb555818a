// group sum(a) by b, c

#include <algorithm>

#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/narrowing.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"
#include "db/sql/sure_expr.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::id_list;
using disk::tab;
using disk::val;

namespace {

// The first row of each value of a column, ascending by value, and how many rows have it: they are
// adjacent in its index. False when that has other rows than the table: a file is damaged.
bool count_each(const tab& table, const xstring& column, id_list& firsts,
                adt::vector<u64>& counts) {
    id_list all, rows;
    if (!table.find_id(column, disk::op_type::one_each, {}, {}, firsts) || !table.all_id(all) ||
        !table.find_few(column, {}, {}, rows) || rows.size != all.size)
        return false;
    if (firsts.size == rows.size) firsts = rows;  // those of a unique column came in id order
    u64* from = rows.begin();
    for (u64 i = 1; i <= firsts.size; ++i) {
        u64* const to = i < firsts.size ? std::find(from, rows.end(), firsts[i]) : rows.end();
        counts.push_back(to - from);
        from = to;
    }
    return true;
}

class grouping final : public step {
public:
    using step::step;

    effect does() const override { return effect::group; }
    bool leaves_named() const override { return true; }

    bool never_fails(const result_columns& columns) const override {
        return sure_total(total, columns.types()).is_valid();
    }

    // Later steps can narrow only by its keys: one that drops a key drops all rows that have it.
    bool narrow(narrowing& to) const override {
        return never_fails(to.columns) && change_columns(to.columns);
    }

    bool change_columns(result_columns& columns) const override {
        result_columns left;
        for (const node& key : children(part)) {
            if (key.type != r_field_name) continue;
            const u64 column = columns.index_of(key);
            if (column == dataset::npos) return false;
            left.add(fot_name(key), columns.columns[column]);
        }
        left.add(name_of_expr(total), {.computed = sure_total(total, columns.types())});
        left.joins.swap(columns.joins);
        columns = std::move(left);
        return true;
    }

    // One row for each run of equal keys: the keys and the expression's one value.
    bool run(dataset& set, disk::portion) override {
        adt::vector<u64> keys;
        if (!find_columns(set, part, keys)) return false;
        adt::vector<u64> ends;
        set.group_by(keys, ends);

        dataset out;
        out.resize(ends.size, keys.size + 1);
        for (u64 g = 0; g < ends.size; ++g) {
            const row_source rows{.set = &set, .from = g ? ends[g - 1] : 0, .to = ends[g]};
            dataset::col value;
            if (!eval_expr(total, rows, value)) return false;
            if (value.rows() != 1)
                return util::refuse(
                    "group needs an expression with one value for each group, such as sum(a).\n");
            dataset::row& line = out.row_at(g);
            line.id = value.ids[0];
            for (u64 k = 0; k < keys.size; ++k)
                line.values[k] = set.row_at(rows.from).values[keys[k]];
            line.values[keys.size] = std::move(value.values[0]);
        }
        for (const node& key : children(part))
            if (key.type == r_field_name) out.names.push_back(fot_name(key));
        out.names.push_back(name_of_expr(total));
        set = std::move(out);
        return true;
    }

    // "group count(a) by b": the index of b has the counts. Of floats, each NaN would be a value.
    bool run_by_index(const tab& table, const node& exprs, dataset& out) const override {
        const node* call = only(*total.first(), r_fn_expr);
        const bool counts_rows = call && call->first()->text() == "count";
        const node* list = counts_rows ? child(*call, r_arg_lst) : nullptr;
        const node* counted = list ? only(*list, r_field_name) : nullptr;
        result_columns left;
        if (!counted || !left.read(exprs, table, nullptr) ||
            left.index_of(*counted) == dataset::npos || !change_columns(left) ||
            left.names.size != 2)
            return false;
        const result_columns::column& key = left.columns[0];
        id_list firsts;
        adt::vector<u64> counts;
        adt::vector<val> values;
        if (!key.table || key.type().is_float() || !count_each(table, key.stored, firsts, counts) ||
            !table.select_from_id(key.stored, firsts, values))
            return false;
        out.names.swap(left.names);
        out.resize(firsts.size, 2);
        for (u64 i = 0; i < firsts.size; ++i) {
            out.row_at(i).id = dataset::no_row;
            out.at(i, 0) = std::move(values[i]);
            out.at(i, 1) = val(counts[i]);
        }
        return true;
    }

private:
    const node& total = *child(part, r_expr);
};

}  // namespace

step_ptr group_step(const step::context& in) {
    return std::make_unique<grouping>(in);
}

}  // namespace vor::db::sql
