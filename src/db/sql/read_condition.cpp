#include "db/sql/read_condition.h"

#include <algorithm>

#include "db/sql/evaluators.h"
#include "db/sql/int_range.h"
#include "db/sql/literals.h"
#include "db/sql/result_columns.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::op_type;
using disk::val_info;

namespace {

enum class quantifier : u8 { none, any, all };

quantifier quantifier_of(const node& part) {
    return is_literal(part, "any")   ? quantifier::any
           : is_literal(part, "all") ? quantifier::all
                                     : quantifier::none;
}

struct column {
    xstring name;
    val_info type;
};

bool refuse_nothing(const column& c) {
    return util::refuse(
        "the select finds nothing to compare the field named %.*s with; not exists allows that.\n",
        c.name);
}

bool has_order(const column& c) {
    return !(c.name == disk::row_id_name) ||
           util::refuse("note: %.*s only support operator ==\n", c.name);
}

// What a condition compares with: distinct values of the column's type in ascending order. For an
// integer column they stay as written, since 300 is not a u8 and 1.5 not an integer.
using operands = adt::vector<val>;

// False when one of them can't be compared with the column.
bool prepare(const column& c, operands& values) {
    for (val& v : values) {
        const val read = c.type.is_integer() ? v : val::val_x2val(v, c.type);
        if (read.is_null() || (c.type.is_integer() && !v.info().is_numeric()))
            return util::refuse("the field named %.*s of type %s doesn't compare with %.*s\n",
                                c.name, disk::type_name_t[c.type.index()], val::shown_str(v));
        v = read;
    }
    sort_values(values);
    return true;
}

// The value that decides a comparison with any or all of several. An integer is neither below nor
// above NaN, which is sorted last, so no such comparison with it holds. Null: no row can match.
const val* decisive(const column& c, const operands& values, quantifier q, bool below) {
    u64 count = values.size;
    const val& last = values[count - 1];
    if (c.type.is_integer() && !(last == last)) {
        if (q != quantifier::any || --count == 0) return nullptr;
    }
    return &values[below == (q == quantifier::any) ? count - 1 : 0];
}

class reading : condition_reader {
public:
    reading(const condition_reader& where, bool ahead) : condition_reader(where), ahead(ahead) {}

    bool read(const node& condition, condition_ptr& out) {
        const node& first = *condition.first();
        if (first.type == r_w_range_expr) return at_positions(first, out);
        if (first.type == r_w_btw_expr) return between(first, out);

        column c;
        if (!find_column(first, c)) return false;
        const node* relation = child(condition, r_w_rel_expr);
        const node* list = child(condition, r_w_in_expr);
        const bool asks_equality =
            relation ? *relation->first()->start == '=' : list && !has_literal(*list, "not");
        if (!asks_equality && !has_order(c)) return false;
        if (relation) return compare(c, *relation, out);
        if (list) return among(c, *list, out);
        return extremes(c, *child(condition, r_w_miax_expr), out);
    }

    condition_ptr within(const xstring& name, const disk::bounds<val>& wanted) const {
        column c{name, {}};
        return table.vi_of(name, c.type) ? within(c, wanted) : nullptr;
    }

private:
    bool find_column(const node& name, column& c) const {
        c.name = fot_name(name);
        return table.vi_of(c.name, c.type) || util::refuse("not exists field named %.*s\n", c.name);
    }

    // Adds the value of a constant, or those that a nested select finds. A NULL among them refuses
    // the condition, as nothing compares with it.
    bool add_operands(const node& part, operands& out) {
        if (part.type == r_constant_expr) {
            val value;
            if (!eval_constant_expr(part, &table, outer, value)) return false;
            return add_operand(std::move(value), out);
        }
        if (part.type != r_select) return true;
        if (ahead) return false;
        dataset found;
        if (!eval_select(database, part, found, outer)) return false;
        if (found.cols() == 0) return util::refuse("the nested select has no column.\n");
        for (dataset::row& line : found.lines)
            if (!add_operand(std::move(line.values[0]), out)) return false;
        return true;
    }

    static bool add_operand(val value, operands& out) {
        if (value.is_null()) return util::refuse("a value to compare with is NULL.\n");
        out.push_back(std::move(value));
        return true;
    }

    // ---- What it asks of a row

    condition_ptr within(const column& c, const disk::bounds<val>& wanted) const {
        if (!c.type.is_integer()) return std::make_unique<value_range>(table, c.name, wanted);
        int_range held = range_of(c.type);
        if (wanted.lo) {
            const op_type above = wanted.above_lo ? op_type::gt : op_type::ge;
            held.from = std::max(held.from, matching(above, *wanted.lo).from);
        }
        if (wanted.hi) {
            const op_type below = wanted.below_hi ? op_type::lt : op_type::le;
            held.to = std::min(held.to, matching(below, *wanted.hi).to);
        }
        if (held.empty()) return nothing(c);
        const val lo = as_stored(c, held.from), hi = as_stored(c, held.to);
        return std::make_unique<value_range>(table, c.name, disk::bounds<val>{&lo, &hi});
    }

    // Rows that have one of the values or, when negated, the other rows.
    condition_ptr equal_to(const column& c, operands&& values, bool negated) const {
        if (values.size == 1 && !negated && !(c.name == disk::row_id_name))
            return within(c, {&values[0], &values[0]});
        if (c.type.is_integer()) {
            u64 held = 0;
            for (const val& v : values) {
                const int_range same = common(matching(op_type::eq, v), range_of(c.type));
                if (!same.empty()) values[held++] = as_stored(c, same.from);
            }
            values.size = held;
        }
        if (!(c.name == disk::row_id_name))
            return std::make_unique<value_list>(table, c.name, std::move(values), negated);
        id_list ids;
        for (const val& v : values) ids.push_back(u64(v));
        return std::make_unique<row_numbers>(table, std::move(ids));
    }

    condition_ptr nothing(const column& c) const {
        return std::make_unique<value_list>(table, c.name, operands(), false);
    }

    static val as_stored(const column& c, int_range::wide number) {
        return val::val_x2val(val(u64(number)), c.type);
    }

    // ---- Conditions on a column

    bool compare(const column& c, const node& relation, condition_ptr& out) {
        operands values;
        quantifier q = quantifier::none;
        for (const node& part : children(relation)) {
            if (q == quantifier::none) q = quantifier_of(part);
            if (!add_operands(part, values)) return false;
        }
        out = nothing(c);
        if (values.size == 0) return q == quantifier::any || refuse_nothing(c);
        if (!prepare(c, values)) return false;

        const node& sign = *relation.first();
        if (*sign.start == '=' || *sign.start == '!') {
            const bool negated = *sign.start == '!';
            // Nothing equals two values at once, and everything differs from one of two.
            const bool one_by_one = q == quantifier::none || negated == (q == quantifier::all);
            if (!one_by_one && values.size > 1) values.resize(0);
            out = equal_to(c, std::move(values), negated);
            return true;
        }
        const bool below = *sign.start == '<', itself = sign.length == 2;
        if (const val* v = decisive(c, values, q, below))
            out = below ? within(c, {.hi = v, .below_hi = !itself})
                        : within(c, {.lo = v, .above_lo = !itself});
        return true;
    }

    bool among(const column& c, const node& list, condition_ptr& out) {
        const bool negated = has_literal(list, "not");
        const node* select = child(list, r_select);
        if (select && (out = in_column(c, *select, negated))) return true;
        operands values;
        for (const node& part : children(list))
            if (!add_operands(part, values)) return false;
        if (values.size == 0 && negated) return refuse_nothing(c);
        if (!prepare(c, values)) return false;
        out = equal_to(c, std::move(values), negated);
        return true;
    }

    // For a in (select b from t), where both columns have the same type: no value has to be read
    // beforehand, and none is refused.
    condition_ptr in_column(const column& c, const node& select, bool negated) const {
        const node& first = *select.first();
        const tab* other = table_in(database, first);
        result_columns shown;
        if (!is_plain(select) || !other || other->rows() == 0 ||
            child(*child(first, r_where), r_where_cond) ||
            !shown.read(*child(first, r_exprs), *other, outer))
            return nullptr;
        const result_columns::column& theirs = shown.columns[0];
        if (c.name == disk::row_id_name || !theirs.table || !(theirs.type() == c.type))
            return nullptr;
        return std::make_unique<value_of_column>(table, c.name, *other, theirs.stored, negated);
    }

    bool extremes(const column& c, const node& extreme, condition_ptr& out) const {
        const op_type op = has_literal(extreme, "max") ? op_type::max_k : op_type::min_k;
        const node* digits = child(extreme, r_uint_dec);
        out = std::make_unique<numbered>(table, c.name, op, digits ? eval_count(*digits) : 1, 0);
        return true;
    }

    // ---- Conditions without a column in front

    // One side of a between: its values, and the sign between them and the column.
    struct side {
        operands values;
        quantifier q = quantifier::all;
        const node* sign = nullptr;

        bool with_itself() const { return sign->length == 2; }
    };

    bool between(const node& condition, condition_ptr& out) {
        side left, right;
        side* at = &left;
        column c;
        for (const node& part : children(condition)) {
            if (part.type == r_field_name) {
                if (!find_column(part, c) || !has_order(c)) return false;
                at = &right;
            }
            if (quantifier_of(part) != quantifier::none) at->q = quantifier_of(part);
            if (part.type == r_literal && (*part.start == '<' || *part.start == '>'))
                at->sign = &part;
            if (!add_operands(part, at->values)) return false;
        }
        for (side* s : {&left, &right})
            if (s->values.size == 0 ? !refuse_nothing(c) : !prepare(c, s->values)) return false;

        const bool rising = *left.sign->start == '<';
        const side& lower = rising ? left : right;
        const side& upper = rising ? right : left;
        const val* const lo = decisive(c, lower.values, lower.q, false);
        const val* const hi = decisive(c, upper.values, upper.q, true);
        out =
            lo && hi ? within(c, {lo, hi, !lower.with_itself(), !upper.with_itself()}) : nothing(c);
        return true;
    }

    bool at_positions(const node& positions, condition_ptr& out) const {
        const auto [from, to] = positions_of(positions, table.rows());
        out = std::make_unique<numbered>(table, xstring(), op_type::range, from + 1, to);
        return true;
    }

    const bool ahead;
};

}  // namespace

condition_ptr condition_reader::read(const node& condition) const {
    condition_ptr out;
    return reading(*this, false).read(condition, out) ? std::move(out) : nullptr;
}

condition_ptr condition_reader::read_ahead(const node& condition) const {
    const util::muted quiet;
    condition_ptr out;
    return reading(*this, true).read(condition, out) ? std::move(out) : nullptr;
}

condition_ptr condition_reader::within(const xstring& column,
                                       const disk::bounds<val>& wanted) const {
    return reading(*this, true).within(column, wanted);
}

}  // namespace vor::db::sql
