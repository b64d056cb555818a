// project a, b    project except c    rename a b    recompute a = a * 2, b += 1

#include <algorithm>

#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/narrowing.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"
#include "db/sql/sure_expr.h"

namespace vor::db::sql {

using disk::col_op;

namespace {

class column_step : public step {
public:
    using step::step;

    effect does() const override { return effect::project; }
    bool never_fails(const result_columns&) const final { return true; }  // change_columns checks
    bool narrow(narrowing& to) const final { return change_columns(to.columns); }
};

class projection final : public column_step {
public:
    using column_step::column_step;

    bool run(dataset& set, disk::portion) override {
        adt::vector<u64> columns;
        if (!find_columns(set, part, columns)) return false;
        set.project(columns, is_except);
        return true;
    }

    bool leaves_named() const override { return !is_except; }

    bool change_columns(result_columns& columns) const override {
        adt::vector<u64> named;
        for (const node& name : children(part))
            if (name.type == r_field_name) named.push_back(columns.index_of(name));
        const auto is_named = [&](u64 c) {
            return std::find(named.begin(), named.end(), c) != named.end();
        };
        if (is_named(dataset::npos)) return false;
        result_columns left;
        left.joins.swap(columns.joins);
        left.are_all = columns.are_all || !is_except;
        for (u64 c = 0; c < columns.names.size; ++c)
            if (is_named(c) != is_except) left.add(columns.names[c], columns.columns[c]);
        columns = std::move(left);
        return true;
    }

private:
    const bool is_except = has_literal(part, "except");
};

class renaming final : public column_step {
public:
    using column_step::column_step;

    bool run(dataset& set, disk::portion) override {
        u64 column;
        if (!find_column(set, from, column)) return false;
        set.names[column] = fot_name(to);
        return true;
    }

    bool change_columns(result_columns& columns) const override {
        const u64 column = columns.index_of(from);
        if (column == dataset::npos) return false;
        columns.names[column] = fot_name(to);
        return true;
    }

private:
    const node& from = *child(part, r_field_name);
    const node& to = next(from, r_field_name);
};

class recomputation final : public column_step {
public:
    using column_step::column_step;

    effect does() const override { return effect::recompute; }

    bool run(dataset& set, disk::portion) override {
        for (const node& assignment : children(part))
            if (assignment.type == r_agn_expr && !assign(assignment, set)) return false;
        return true;
    }

    bool change_columns(result_columns& columns) const override {
        for (const node& assignment : children(part)) {
            if (assignment.type != r_agn_expr) continue;
            const u64 column = columns.index_of(*child(assignment, r_field_name));
            const disk::val_info type =
                type_for_each_row(*child(assignment, r_expr), columns.types());
            if (column == dataset::npos || operator_of(assignment) != col_op::agn ||
                !type.is_valid())
                return false;
            columns.columns[column] = {.computed = type};
        }
        return true;
    }

private:
    static bool assign(const node& assignment, dataset& set) {
        u64 column;
        if (!find_column(set, *child(assignment, r_field_name), column)) return false;
        if (set.empty()) return true;
        dataset::col values;
        const row_source rows{.set = &set, .to = set.rows()};
        return eval_expr(*child(assignment, r_expr), rows, values) &&
               set.recompute(operator_of(assignment), column, values);
    }
};

}  // namespace

step_ptr project_step(const step::context& in) {
    return std::make_unique<projection>(in);
}
step_ptr rename_step(const step::context& in) {
    return std::make_unique<renaming>(in);
}
step_ptr recompute_step(const step::context& in) {
    return std::make_unique<recomputation>(in);
}

}  // namespace vor::db::sql
