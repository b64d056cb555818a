#include "db/sql/narrowing.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "db/sql/evaluators.h"
#include "db/sql/literals.h"
#include "db/sql/read_condition.h"
#include "db/sql/sure_expr.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::bounds;
using disk::val_info;
using column = result_columns::column;

namespace {

// Rows whose partners are among those rows of another table that fulfil conditions.
class having_partner final : public condition {
public:
    explicit having_partner(narrowing::partners&& those)
        : key(those.keys.mine), their_key(those.keys.theirs), partners(std::move(those.known)) {}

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

    const column key, their_key;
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

}  // namespace

bool narrowing::partners::add(disk::db& database, const node& condition) {
    if (!suits_each(condition)) return false;
    if (const node* several = child(condition, r_where_cond)) {
        const std::unique_ptr<all_of> these = read_ahead(database, table, *several);
        if (these) known->add(std::move(*these));
        return these != nullptr;
    }
    condition_ptr next = condition_reader{database, table, nullptr}.read_ahead(condition);
    if (!next) return false;
    known->add(std::move(next));
    return true;
}

// All parts between && must hold.
void narrowing::only_where(const node& expr) {
    const node* at = &expr;
    while (at->single()) at = at->first();
    if (at->type == r_lgc_and_expr || at->type == r_pri_expr)  // the one in ( )
        for (const node& inner : children(*at)) only_where(inner);
    if (at->type == r_eqt_expr || at->type == r_rlt_expr) add_comparison(*at);
    if (at->type == r_fn_expr && at->first()->text() == "starts")
        add_beginning(*child(*at, r_arg_lst));
}

// a > 5, 5 < a
void narrowing::add_comparison(const node& comparison) {
    const node& left = *comparison.first();
    const char* sign = next(left, r_literal).start;
    const node& right = next(left, rule(left.type));
    const bool is_turned = columns.stored_in(left) == dataset::npos;
    const u64 column = columns.stored_in(is_turned ? right : left);
    if (column == dataset::npos || *sign == '!' || right.next() != comparison.next()) return;
    const val v = as_in(columns.columns[column].type(), constant_in(is_turned ? left : right));
    if (v.is_null()) return;
    const bool is_outside = sign[1] != '=';
    bounds<val> wanted{&v, &v, is_outside, is_outside};
    if (*sign != '=') ((*sign == '<') != is_turned ? wanted.lo : wanted.hi) = nullptr;
    only_with(column, wanted);
}

// starts(a, "x"): from "x" to the last text that begins so
void narrowing::add_beginning(const node& arguments) {
    const node& text = *arguments.first();
    const u64 column = columns.stored_in(text);
    if (column == dataset::npos) return;
    const val_info type = columns.columns[column].type();
    const val from = as_in(type, constant_in(next(text, r_expr)));
    if (from.is_null()) return;
    char last[256];
    std::memset(last, 0x7f, sizeof last);  // comes behind all others: adt/compare.h
    std::memcpy(last, from.text().data, from.text().length);
    const val to = val::from_bytes(type, last, sizeof last);
    only_with(column, bounds<val>{&from, &to});
}

void narrowing::only_with(u64 column, const bounds<val>& wanted) {
    const result_columns::column& c = columns.columns[column];
    only_with(c, condition_reader{database, *c.table, nullptr}.within(c.stored, wanted));
}

void narrowing::only_with(const column& column, condition_ptr next) {
    (column.source ? joined[column.source - 1].known : known)->add(std::move(next));
}

void narrowing::only_with(partners&& those) {
    const column mine = those.keys.mine;
    if (those.known->size() && mine.table && those.keys.theirs.table)
        only_with(mine, std::make_unique<having_partner>(std::move(those)));
}

std::unique_ptr<all_of> narrowing::take() {
    for (; !joined.empty(); joined.pop_back()) only_with(std::move(joined.back()));
    return known->size() ? std::move(known) : nullptr;
}

std::unique_ptr<all_of> narrowed_by(const step_list& steps, const tab& table,
                                    const result_columns& columns) {
    narrowing out(steps.front()->database, table, columns);
    for (const step_ptr& next : steps)
        if (!next->narrow(out)) break;
    return out.take();
}

}  // namespace vor::db::sql
