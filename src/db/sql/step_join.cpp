// join (select * from u on cust == uid)    union (select a from u)

#include <optional>

#include "db/sql/evaluators.h"
#include "db/sql/join_partners.h"
#include "db/sql/narrowing.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

class joining final : public step {
public:
    using step::step;

    effect does() const override { return effect::join; }

    bool run(dataset& set, disk::portion) override { return partners.join(set); }

    bool change_columns(result_columns& columns) const override {
        const u64 key = columns.index_of(partners.mine);
        if (!table_in(database, partners.select) || key == dataset::npos) return false;
        columns.join(shown(), {columns.columns[key], their_key()});
        return true;
    }

    bool never_fails(const result_columns& columns) const override {
        const u64 key = columns.index_of(partners.mine);
        if (key == dataset::npos) return false;
        const disk::val_info a = columns.columns[key].type(), b = their_key().type();
        return a.is_valid() && (b.is_valid() || a.is_numeric()) && always_compare(a, b);
    }

    // Only rows with a partner stay. Whatever steps the other select has, partners are rows of its
    // table that fulfil its where.
    bool narrow(narrowing& to) const override {
        if (!never_fails(to.columns) || !change_columns(to.columns) || !to.columns.are_all)
            return false;
        narrowing::partners those(*table_in(database, partners.select), to.columns.joins.back());
        const node& where = *child(partners.select, r_where);
        if (child(where, r_where_cond)) (void)those.add(database, where);
        to.joined.push_back(std::move(those));
        return true;
    }

private:
    // The columns of the partners; none when they aren't certain.
    const result_columns& shown() const {
        if (cached) return *cached;
        result_columns columns;
        const tab* table = table_in(database, partners.select);
        bool are_certain = table && columns.read(*child(partners.select, r_exprs), *table, outer);
        for (const step_ptr& next : steps_of(database, partners.select, outer))
            are_certain = are_certain && next->change_columns(columns);
        if (!are_certain) columns = {};
        columns.are_all = are_certain;
        return cached.emplace(std::move(columns));
    }

    result_columns::column their_key() const {
        const u64 key = shown().index_of(partners.theirs);
        return key == dataset::npos ? result_columns::column() : shown().columns[key];
    }

    join_partners partners{database, part, outer};  // keeps what it has read for the next run
    mutable std::optional<result_columns> cached;
};

class uniting final : public step {
public:
    using step::step;

    bool run(dataset& set, disk::portion) override {
        dataset other;
        return eval_select(database, *child(part, r_select_one), other, outer) &&
               (set.join_v(std::move(other)) ||
                util::refuse("both sides of a union need the same column types.\n"));
    }
};

}  // namespace

step_ptr join_step(const step::context& in) {
    return std::make_unique<joining>(in);
}
step_ptr union_step(const step::context& in) {
    return std::make_unique<uniting>(in);
}

}  // namespace vor::db::sql
