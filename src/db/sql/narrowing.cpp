#include "db/sql/narrowing.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "db/sql/literals.h"
#include "db/sql/read_condition.h"
#include "db/sql/sure_expr.h"
#include "db/sql/where.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::bounds;
using disk::val_info;
using column = result_columns::column;

namespace {

// select * from ticket join (select * from client on client == clid) inner on company == "Koch":
// finds first the few clients, then their tickets by the index of `client`.
class having_partner final : public condition {
public:
    explicit having_partner(narrowing::partners&& those)
        : key(those.keys.mine),
          their_key(those.keys.theirs),
          partners(std::move(those.conditions)) {}

    bool find(id_list& out, u64 most) override {
        return (with_key || find_keys(most)) && with_key->find(out, most);
    }

    // Keeps all rows: the join drops the others just as fast.
    void keep(id_list&) override {}

private:
    bool find_keys(u64 most) {
        id_list found;
        adt::vector<val> keys, values;
        // About this many partners have `most` rows here; more would find too many.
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

// A constant as an equal value of the column's type; NULL when there is none. An integer column
// compares with any number.
val as_in(const val_info& column, const val& v) {
    if (column.is_integer()) return v.info().is_numeric() ? v : val();
    val read = val::val_x2val(v, column);
    return read == v || dataset::col::is_read_as(v.info(), column) ? read : val();
}

// The value of an expression that is the same for all rows; NULL for any other.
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
        if (these) conditions->add(std::move(*these));
        return these != nullptr;
    }
    condition_ptr next = condition_reader{database, table, nullptr}.read_ahead(condition);
    if (!next) return false;
    conditions->add(std::move(next));
    return true;
}

void narrowing::only_where(const node& expr) {
    add(expr, 0, *conditions);
    for (u64 i = 0; i < joined.size(); ++i) add(expr, i + 1, *joined[i].conditions);
}

bool narrowing::add(const node& expr, u64 source, all_of& to) const {
    const node* at = &expr;
    while (at->single()) at = at->first();
    switch (at->type) {
        case r_pri_expr:
            return add(*child(*at, r_expr), source, to);
        case r_lgc_and_expr: {
            bool any = false;
            for (const node& part : children(*at)) any |= add(part, source, to);
            return any;
        }
        case r_lgc_or_expr:
            return add_any(*at, source, to);
        case r_eqt_expr:
        case r_rlt_expr:
            return add_comparison(*at, source, to);
        case r_fn_expr:
            return at->first()->text() == "starts" &&
                   add_beginning(*child(*at, r_arg_lst), source, to);
        default:
            return false;
    }
}

// a > 5 || b == 2: each part must yield a condition.
bool narrowing::add_any(const node& parts, u64 source, all_of& to) const {
    const tab& table = source ? joined[source - 1].table : this->table;
    auto any = std::make_unique<any_of>(table);
    for (const node& part : children(parts)) {
        if (part.type != r_lgc_and_expr) continue;
        auto all = std::make_unique<all_of>(table);
        if (!add(part, source, *all)) return false;
        any->add(std::move(all));
    }
    to.add(std::move(any));
    return true;
}

// a > 5, 5 < a
bool narrowing::add_comparison(const node& comparison, u64 source, all_of& to) const {
    const node& left = *comparison.first();
    const char* sign = next(left, r_literal).start;
    const node& right = next(left, rule(left.type));
    const bool is_turned = !column_in(left, source);
    const column* compared = column_in(is_turned ? right : left, source);
    if (!compared || *sign == '!' || right.next() != comparison.next()) return false;
    const val v = as_in(compared->type(), constant_in(is_turned ? left : right));
    if (v.is_null()) return false;
    const bool is_outside = sign[1] != '=';
    bounds<val> wanted{&v, &v, is_outside, is_outside};
    if (*sign != '=') ((*sign == '<') != is_turned ? wanted.lo : wanted.hi) = nullptr;
    return add(*compared, wanted, to);
}

// starts(a, "x"): from "x" to the last text that begins with it
bool narrowing::add_beginning(const node& arguments, u64 source, all_of& to) const {
    const node& text = *arguments.first();
    const column* compared = column_in(text, source);
    if (!compared) return false;
    const val_info type = compared->type();
    const val from = as_in(type, constant_in(next(text, r_expr)));
    if (from.is_null()) return false;
    char last[256];
    std::memset(last, 0x7f, sizeof last);  // sorts after all other bytes: adt/compare.h
    std::memcpy(last, from.text().data, from.text().length);
    const val end = val::from_bytes(type, last, sizeof last);
    return add(*compared, {&from, &end}, to);
}

bool narrowing::add(const column& column, const bounds<val>& wanted, all_of& to) const {
    to.add(condition_reader{database, *column.table, nullptr}.within(column.stored, wanted));
    return true;
}

// The stored column of a source, if an expression is nothing but its name; else null.
const column* narrowing::column_in(const node& part, u64 source) const {
    const u64 at = columns.stored_in(part);
    return at != dataset::npos && columns.columns[at].source == source ? &columns.columns[at]
                                                                       : nullptr;
}

void narrowing::only_with_partner(partners&& those) {
    const column& mine = those.keys.mine;
    if (!those.conditions->size() || !mine.table || !those.keys.theirs.table) return;
    all_of& to = mine.source ? *joined[mine.source - 1].conditions : *conditions;
    to.add(std::make_unique<having_partner>(std::move(those)));
}

std::unique_ptr<all_of> narrowing::take() {
    for (; !joined.empty(); joined.pop_back()) only_with_partner(std::move(joined.back()));
    return conditions->size() ? std::move(conditions) : nullptr;
}

std::unique_ptr<all_of> candidates_for(const step_list& steps, const tab& table,
                                       const result_columns& columns) {
    narrowing out(steps.front()->database, table, columns);
    for (const step_ptr& next : steps)
        if (!next->narrow(out)) break;
    return out.take();
}

}  // namespace vor::db::sql
