#include "db/sql/narrowing.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "db/sql/evaluators.h"
#include "db/sql/literals.h"
#include "db/sql/read_condition.h"
#include "db/sql/sure_expr.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::bounds;
using disk::val_info;
using stored = result_columns::column;

namespace {

// Rows whose partners are among those rows of another table that fulfil conditions.
class having_partner final : public condition {
public:
    having_partner(const stored& key, const stored& their_key, std::unique_ptr<all_of> partners)
        : key(key), their_key(their_key), partners(std::move(partners)) {}

    bool find(id_list& out, u64 most) override {
        return (with_key || find_keys(most)) && with_key->find(out, most);
    }

    // The join does that as soon.
    void keep(id_list&) override {}

private:
    bool find_keys(u64 most) {
        id_list found;
        adt::vector<val> keys, values;
        // A larger part of the other table has too many rows here, but for a few partners.
        const u64 part = most * their_key.table->rows() / (key.table->rows() + 1);
        if (!partners->find(found, std::min(most, part + 64)) ||
            !their_key.table->select_from_id(their_key.stored, found, keys))
            return false;
        for (const val& theirs : keys)
            if (val mine = val::val_x2val(theirs, key.type()); !mine.is_null())
                values.push_back(std::move(mine));
        sort_values(values);
        with_key.emplace(*key.table, key.stored, std::move(values), false);
        return true;
    }

    const stored key, their_key;
    const std::unique_ptr<all_of> partners;
    std::optional<value_list> with_key;  // once there are few enough partners
};

// What is compared with a column, as the column has it. NULL when no value of its type is the same;
// integers are compared with any number.
val as_in(const val_info& column, const val& v) {
    if (column.is_integer()) return v.info().is_numeric() ? v : val();
    val read = val::val_x2val(v, column);
    return read == v || dataset::col::is_read_as(v.info(), column) ? read : val();
}

// The value of a part that is the same for all rows; NULL when it isn't.
val constant_in(const node& part) {
    const util::muted quiet;
    val value;
    const bool is_constant = !any_within(part, [](const node& n) { return n.type == r_field; });
    if (is_constant && part.single()) eval_constant_expr(part, nullptr, nullptr, value);
    return value;
}

class step_reader {
public:
    step_reader(disk::db& database, const tab& table, const result_columns& columns)
        : database(database), shown(columns) {
        sources.push_back({shown.names.size, std::make_unique<all_of>(table)});
    }

    // False when no step behind this one may tell anything.
    bool add(const node& step) {
        switch (step.type) {
            case r_order:
                return true;
            case r_line_inner_expr:
                return add_filter(*child(step, r_expr));
            case r_expand_h:
                return add_join(step);
            case r_exists_expr:
                return add_exists(step);
            default:
                return false;
        }
    }

    std::unique_ptr<all_of> take() {
        for (; sources.size() > 1; sources.pop_back()) {
            source& last = sources.back();
            const stored& key = shown.columns[last.key];
            if (last.known->size() && key.table && last.their_key.table)
                tell(last.key,
                     std::make_unique<having_partner>(key, last.their_key, std::move(last.known)));
        }
        return sources[0].known->size() ? std::move(sources[0].known) : nullptr;
    }

private:
    // The select's table, then those in which its rows look for partners.
    struct source {
        u64 end;                        // of its columns in the result
        std::unique_ptr<all_of> known;  // of its rows that matter
        u64 key = 0;                    // the column that finds partners in it
        stored their_key = {};
    };

    void tell(u64 column, condition_ptr next) {
        auto at = sources.begin();
        while (at->end <= column) ++at;
        at->known->add(std::move(next));
    }

    void tell(u64 column, const bounds<val>& wanted) {
        const stored& c = shown.columns[column];
        tell(column, condition_reader{database, *c.table, nullptr}.within(c.stored, wanted));
    }

    // ---- filters

    bool add_filter(const node& expr) {
        const auto type_here = [&](const xstring& name) { return shown.type_of(name); };
        if (!suits_each(expr) || !never_fails(expr, type_here)) return false;
        add_part(expr);
        return true;
    }

    // All parts between && must hold.
    void add_part(const node& part) {
        const node* at = &part;
        while (at->single()) at = at->first();
        if (at->type == r_lgc_and_expr || at->type == r_pri_expr)  // the one in ( )
            for (const node& inner : children(*at)) add_part(inner);
        if (at->type == r_eqt_expr || at->type == r_rlt_expr) add_comparison(*at);
        if (at->type == r_fn_expr && at->first()->text() == "starts")
            add_beginning(*child(*at, r_arg_lst));
    }

    // a > 5, 5 < a
    void add_comparison(const node& comparison) {
        const node& left = *comparison.first();
        const char* sign = next(left, r_literal).start;
        const node& right = next(left, rule(left.type));
        const bool is_turned = column_in(left) == dataset::npos;
        const u64 column = column_in(is_turned ? right : left);
        if (column == dataset::npos || *sign == '!' || right.next() != comparison.next()) return;
        const val v = as_in(shown.columns[column].type(), constant_in(is_turned ? left : right));
        if (v.is_null()) return;
        const bool is_outside = sign[1] != '=';
        bounds<val> wanted{&v, &v, is_outside, is_outside};
        if (*sign != '=') ((*sign == '<') != is_turned ? wanted.lo : wanted.hi) = nullptr;
        tell(column, wanted);
    }

    // starts(a, "x"): from "x" to the last text that begins so
    void add_beginning(const node& arguments) {
        const node& text = *arguments.first();
        const u64 column = column_in(text);
        if (column == dataset::npos) return;
        const val_info type = shown.columns[column].type();
        const val from = as_in(type, constant_in(next(text, r_expr)));
        if (from.is_null()) return;
        char last[256];
        std::memset(last, 0x7f, sizeof last);  // comes behind all others: adt/compare.h
        std::memcpy(last, from.text().data, from.text().length);
        const val to = val::from_bytes(type, last, sizeof last);
        tell(column, bounds<val>{&from, &to});
    }

    // The stored column that a part names, if that is all it does; npos when that isn't certain.
    u64 column_in(const node& part) const {
        adt::vector<u64> named;
        if (only(part, r_field_name)) shown.add_named(part, shown.names.size, named);
        return named.size == 1 && shown.columns[named[0]].table ? named[0] : dataset::npos;
    }

    // ---- joins

    bool add_join(const node& join) {
        const node& select = *child(join, r_select_one);
        const node& mine = *child(join, r_field_name);
        const tab* table = table_in(database, select);
        const u64 key = shown.index_of(mine);
        result_columns theirs;
        if (!table || key == dataset::npos || child(select, r_dataset_post) ||
            !theirs.read(*child(select, r_exprs), *table, nullptr))
            return false;
        const u64 their_key = theirs.index_of(next(mine, r_field_name));
        if (their_key == dataset::npos) return false;
        // A text beside dates or times may be refused.
        const val_info a = shown.columns[key].type(), b = theirs.columns[their_key].type();
        if (a.is_string() ? b.is_temporal() : a.is_temporal() && b.is_string()) return false;

        shown.add(theirs, true);
        sources.push_back(
            {shown.names.size, std::make_unique<all_of>(*table), key, theirs.columns[their_key]});
        const node& where = *child(select, r_where);
        if (child(where, r_where_cond)) add_condition(where, *table, sources.back());
        return true;
    }

    // Of another table's where. False when it can't be read ahead.
    bool add_condition(const node& part, const tab& table, source& to) {
        if (!suits_each(part)) return false;
        if (const node* several = child(part, r_where_cond)) {
            const std::unique_ptr<all_of> known = read_ahead(database, table, *several);
            if (known) to.known->add(std::move(*known));
            return known != nullptr;
        }
        condition_ptr known = condition_reader{database, table, nullptr}.read_ahead(part);
        if (!known) return false;
        to.known->add(std::move(known));
        return true;
    }

    // exists (select * from u where k == a && b > 5): a join on a == k would leave these rows.
    bool add_exists(const node& exists) {
        const node& select = *child(exists, r_select);
        const node& one = *select.first();
        const tab* table = table_in(database, one);
        const node* condition = table ? child(*child(one, r_where), r_where_cond) : nullptr;
        if (has_literal(exists, "not") || !select.single() || !condition ||
            !condition->first()->single() || child(one, r_dataset_post) ||
            child(one, r_into_expr) ||
            !result_columns().read(*child(one, r_exprs), *table, nullptr))
            return false;
        source next{shown.names.size, std::make_unique<all_of>(*table)};
        for (const node& part : children(*condition->first()->first()))
            if (part.type == r_where_pri_expr && !add_key(part, *table, next) &&
                !add_condition(part, *table, next))
                return false;
        if (next.their_key.table) sources.push_back(std::move(next));
        return true;
    }

    // k == a, which is never refused where both have the same type.
    bool add_key(const node& part, const tab& table, source& to) const {
        const node* relation = child(part, r_w_rel_expr);
        if (!relation || *relation->start != '=' || has_literal(*relation, "(")) return false;
        const u64 key = column_in(*child(*relation, r_constant_expr));
        const stored theirs{&table, fot_name(*part.first())};
        if (key == dataset::npos || !(theirs.type() == shown.columns[key].type())) return false;
        to.key = key;
        to.their_key = theirs;
        return true;
    }

    disk::db& database;
    result_columns shown;  // behind the last step
    std::vector<source> sources;
};

}  // namespace

std::unique_ptr<all_of> narrowed_by(const step_list& steps, const tab& table,
                                    const result_columns& columns) {
    step_reader reader(steps.front().database, table, columns);
    for (const step& next : steps)
        if (!reader.add(next.part)) break;
    return reader.take();
}

}  // namespace vor::db::sql
