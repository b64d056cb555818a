// exists (select * from u where uid == cust)    not exists (...)

#include <algorithm>
#include <optional>

#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/narrowing.h"
#include "db/sql/steps.h"
#include "db/sql/sure_expr.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

class exists_filter final : public step {
public:
    using step::step;

    effect does() const override { return effect::filter; }
    bool is_slow() const override { return true; }

    // Rows for which the nested select finds something, or with "not" nothing; never one for which
    // it fails. Ends when those wanted are found.
    bool run(dataset& set, disk::portion needed) override {
        adt::vector<u64> kept;
        const u64 said = util::lines_said();
        std::optional<util::muted> told;
        if (has_told) told.emplace();
        for (u64 i = 0; i < set.rows() && kept.size < needed.most; ++i) {
            const u64 row = needed.from_end ? set.rows() - 1 - i : i;
            const row_scope scope{set, row};
            bool found;
            if (!finds_rows(database, select, &scope, found)) {
                if (!told) told.emplace();
            } else if (found == has_any) {
                kept.push_back(row);
            }
        }
        has_told |= said != util::lines_said();
        if (needed.from_end) std::reverse(kept.begin(), kept.end());
        set.keep(kept);
        return true;
    }

    // exists (select * from u where k == a && b > 5): a join on a == k would leave these rows. Not
    // so with a select in the where: its names may be those of the row around it.
    // "not exists" tells nothing itself, but lets later steps tell theirs.
    bool narrow(narrowing& to) const override {
        const node& one = *select.first();
        const tab* table = table_in(database, one);
        const node* condition = table ? child(*child(one, r_where), r_where_cond) : nullptr;
        if (!is_plain(select) || !condition || !condition->first()->single() ||
            runs_once(*condition) || !result_columns().read(*child(one, r_exprs), *table, nullptr))
            return false;
        narrowing::partners those(*table);
        for (const node& each : children(*condition->first()->first()))
            if (each.type == r_where_pri_expr && !add_key(each, to.columns, those) &&
                !those.add(database, each))
                return false;
        if (has_any && those.keys.theirs.table) to.only_with_partner(std::move(those));
        return true;
    }

private:
    // k == a, which is never refused where both have the same type.
    static bool add_key(const node& condition, const result_columns& shown,
                        narrowing::partners& to) {
        const node* relation = child(condition, r_w_rel_expr);
        if (!relation || *relation->start != '=' || has_literal(*relation, "(")) return false;
        const u64 column = shown.stored_in(*child(*relation, r_constant_expr));
        const result_columns::column key{&to.table, fot_name(*condition.first())};
        if (column == dataset::npos || !(key.type() == shown.columns[column].type())) return false;
        to.keys = {shown.columns[column], key};
        return true;
    }

    const bool has_any = !has_literal(part, "not");
    const node& select = *child(part, r_select);
    bool has_told = false;  // why the select fails, which is the same for all rows
};

}  // namespace

step_ptr exists_step(const step::context& in) {
    return std::make_unique<exists_filter>(in);
}

}  // namespace vor::db::sql
