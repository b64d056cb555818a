// exists (select * from u where uid == cust)    not exists (...)

#include <algorithm>
#include <optional>

#include "db/key_table.h"
#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/narrowing.h"
#include "db/sql/steps.h"
#include "db/sql/sure_expr.h"
#include "util/process.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

util::threshold rows_for_a_run{"rows read in the time of a nested search", 24, 10000};

// The conditions on a table if all of them must hold; else null. Null also for random ones and for
// those with a select, whose names may be those of the enclosing row.
const node* conditions_of(const node& select_one) {
    const node* where = child(*child(select_one, r_where), r_where_cond);
    const bool are_all = where && where->first()->single() && !runs_once(*where);
    return are_all ? where->first()->first() : nullptr;
}

// The name a in k == a; null for another condition.
const node* key_in(const node& condition) {
    const node* relation = child(condition, r_w_rel_expr);
    if (!relation || *relation->start != '=' || has_literal(*relation, "(")) return nullptr;
    return only(*child(*relation, r_constant_expr), r_field_name);
}

class exists_filter final : public step {
public:
    using step::step;

    effect does() const override { return effect::filter; }
    bool is_slow() const override { return true; }

    // Keeps the rows for which the nested select finds something or, with "not", nothing; never one
    // for which it fails. Stops when those wanted are found.
    bool run(dataset& set, disk::portion needed) override {
        adt::vector<u64> kept;
        const u64 said = util::lines_said();
        std::optional<util::muted> told;
        for (u64 i = 0; i < set.rows() && kept.size < needed.most; ++i) {
            if (has_told && !told) told.emplace();
            const u64 row = needed.from_end ? set.rows() - 1 - i : i;
            const row_scope scope{set, row};
            const u64 coming = std::min(set.rows() - i, needed.most - kept.size);
            bool found;
            if (ask(scope, coming, found) && found == has_any) kept.push_back(row);
            has_told |= said != util::lines_said();
        }
        if (needed.from_end) std::reverse(kept.begin(), kept.end());
        set.keep(kept);
        return true;
    }

    // exists (select * from u where k == a && b > 5) leaves the same rows as a join on a == k. A
    // "not exists" says nothing itself, but lets later steps do so.
    bool narrow(narrowing& to) const override {
        const node& one = *select.first();
        const node* conditions = table ? conditions_of(one) : nullptr;
        if (!is_plain(select) || !conditions ||
            !result_columns().read(*child(one, r_exprs), *table, nullptr))
            return false;
        narrowing::partners those(*table);
        for (const node& each : children(*conditions))
            if (each.type == r_where_pri_expr && !add_key(each, to.columns, those) &&
                !those.add(database, each))
                return false;
        if (has_any && those.keys.theirs.table) to.only_with_partner(std::move(those));
        return true;
    }

private:
    // Like finds_rows. coming: at least so many rows will be asked for, this one included.
    bool ask(const row_scope& row, u64 coming, bool& found) {
        if (asked++ + coming > few) read_values(row);
        const disk::val* key = among ? find_in(&row, name) : nullptr;
        if (!key || !compares(key->info())) return finds_rows(database, select, &row, found);
        found = among->find(key) != disk::key_table::none;
        return true;
    }

    // Up to this many rows, running the select for each is faster than reading the values. Twice as
    // many if there is no other condition, which would leave most values out.
    u64 most_runs() const {
        const node* conditions = conditions_of(*select.first());
        const u64 rows = table->rows() / rows_for_a_run;
        return conditions && conditions->single() ? 2 * rows : rows;
    }

    // Whether k == a holds for equal values, and is never refused.
    bool compares(const disk::val_info& key) const {
        return key == type || (key.is_integer() && type.is_integer());
    }

    // exists (select * from u where k == a && b > 5) asks whether a is one of the values that k has
    // where b > 5. For many rows these are read once, and the select needn't run for each.
    void read_values(const row_scope& row) {
        few = everything;
        const node* conditions = conditions_of(*select.first());
        const bool are_too_many = table->rows() > util::usable_memory() / 1024;
        if (are_too_many || !conditions || !shows_each_row(select, *table, &row)) return;
        narrowing::partners others(*table);
        xstring column;
        for (const node& each : children(*conditions)) {
            const node* key = key_in(each);
            if (key && !column.length && find_in(&row, fot_name(*key))) {
                name = fot_name(*key);
                column = fot_name(*each.first());
            } else if (each.type == r_where_pri_expr && !others.add(database, each)) {
                return;
            }
        }
        if (!table->vi_of(column, type)) return;
        const disk::val& key = *find_in(&row, name);
        id_list ids;
        if (!(key.is_null() || compares(key.info())) || !others.conditions->find(ids) ||
            !table->select_from_id(column, ids, values))
            return;
        among.emplace(1);
        for (u64 i = 0; i < values.size; ++i) among->find_or_add(&values[i], i);
    }

    // k == a, which is never refused where both have the same type.
    static bool add_key(const node& condition, const result_columns& shown,
                        narrowing::partners& to) {
        const node* mine = key_in(condition);
        if (!mine) return false;
        const u64 column = shown.stored_in(*mine);
        const result_columns::column key{&to.table, fot_name(*condition.first())};
        if (column == dataset::npos || !(key.type() == shown.columns[column].type())) return false;
        to.keys = {shown.columns[column], key};
        return true;
    }

    const bool has_any = !has_literal(part, "not");
    const node& select = *child(part, r_select);
    const tab* const table = table_in(database, *select.first());
    bool has_told = false;  // told why the select, or one in it, fails: the same for all rows
    u64 asked = 0;          // for this many rows
    // Above this many rows, the values are read.
    u64 few = table ? most_runs() : everything;
    xstring name;                          // of a, in k == a
    disk::val_info type;                   // of k
    adt::vector<disk::val> values;         // of k
    std::optional<disk::key_table> among;  // finds one of them; unset: the select runs for each row
};

}  // namespace

step_ptr exists_step(const step::context& in) {
    return std::make_unique<exists_filter>(in);
}

}  // namespace vor::db::sql
