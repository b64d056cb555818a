// Conditions to row ids. Each comparison is one selection on one column; && and || combine the ids.
//
// A single selection gives rows in the order of their values, everything combined in the order of
// their ids.

#include <algorithm>

#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/int_range.h"
#include "db/sql/literals.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::op_type;
using disk::val;
using disk::val_info;

namespace {

bool precedes(const val& a, const val& b) {
    return adt::order<val>::cmp(a, b) < 0;
}

enum class quantifier : u8 { none, any, all };

quantifier quantifier_of(const node& part) {
    return is_literal(part, "any")   ? quantifier::any
           : is_literal(part, "all") ? quantifier::all
                                     : quantifier::none;
}

op_type comparison_of(const node& sign) {
    const bool equal = sign.length == 2;
    return *sign.start == '<' ? (equal ? op_type::le : op_type::lt)
                              : (equal ? op_type::ge : op_type::gt);
}

// The conditions of one where clause.
class conditions {
public:
    conditions(disk::db& database, const tab& table, const row_scope* outer)
        : database(database), table(table), outer(outer) {}

    // A where_cond: chains of && with || between them. What two chains select is combined with what
    // another two do, then four with four: thousands of them would copy a single list too often.
    bool fulfil(const node& where_cond, id_list& out) {
        const node& any_of = *where_cond.first();
        if (any_of.single()) return fulfil_all(*any_of.first(), out);
        adt::vector<id_list> lists;
        const auto combine_last = [&lists] {
            id_list both;
            tab::id_or(lists[lists.size - 2], lists[lists.size - 1], both, false);
            lists[--lists.size - 1].swap(both);
        };
        u64 chains = 0;
        for (const node& chain : children(any_of)) {
            if (chain.type != r_where_and_expr) continue;
            id_list found;
            if (!fulfil_all(chain, found)) return false;
            lists.push_back(std::move(found));
            for (u64 n = ++chains; n % 2 == 0; n /= 2) combine_last();
        }
        while (lists.size > 1) combine_last();
        if (lists.size) out.swap(lists[0]);
        return true;
    }

private:
    // What a condition compares with: distinct values of the column's type in ascending order. For
    // an integer column they stay as they are written, since 300 is no u08 and 1.5 no integer.
    using operands = adt::vector<val>;

    // A column and how it compares.
    struct column {
        xstring name;
        val_info type;
    };

    // Stops at the first condition that nothing fulfils.
    bool fulfil_all(const node& chain, id_list& out) {
        bool first = true;
        for (const node& part : children(chain)) {
            if (part.type != r_where_pri_expr) continue;
            id_list found;
            if (!fulfil_one(part, found)) return false;
            if (first) {
                out.swap(found);
            } else {
                id_list both;
                tab::id_and(out, found, both, false);
                out.swap(both);
            }
            if (out.size == 0) return true;
            first = false;
        }
        return true;
    }

    bool fulfil_one(const node& condition, id_list& out) {
        const node& first = *condition.first();
        if (first.type == r_w_range_expr) return at_positions(first, out);
        if (first.type == r_w_btw_expr) return between(first, out);
        if (first.type != r_field_name) return fulfil(*child(condition, r_where_cond), out);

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

    static bool has_order(const column& c) {
        return !(c.name == disk::row_id_name) ||
               util::refuse("note: %.*s only support operator ==\n", c.name);
    }

    bool find_column(const node& name, column& c) const {
        c.name = fot_name(name);
        return table.vi_of(c.name, c.type) || util::refuse("not exists field named %.*s\n", c.name);
    }

    // ---- operands

    // Adds the value of a constant, or those that a nested select finds. NULL compares with
    // nothing, so it fails the condition.
    bool add_operands(const node& part, operands& out) {
        if (part.type == r_constant_expr) {
            val value;
            if (!eval_constant_expr(part, &table, outer, value)) return false;
            return add_operand(std::move(value), out);
        }
        if (part.type != r_select) return true;
        dataset found;
        if (!eval_select(database, part, found, outer)) return false;
        if (found.cols() == 0) return util::refuse("the nested select has no column.\n");
        for (dataset::row& line : found.lines)
            if (!add_operand(std::move(line.values[0]), out)) return false;
        return true;
    }

    static bool add_operand(val value, operands& out) {
        if (value.is_null()) return util::refuse("nothing compares with NULL.\n");
        out.push_back(std::move(value));
        return true;
    }

    static bool refuse_nothing(const column& c) {
        return util::refuse("nothing to compare the field named %.*s with.\n", c.name);
    }

    // False when one of them can't be compared with the column.
    static bool prepare(const column& c, operands& values) {
        for (val& v : values) {
            const val read = c.type.is_integer() ? v : val::val_x2val(v, c.type);
            if (read.is_null() || (c.type.is_integer() && !v.info().is_numeric()))
                return util::refuse("the field named %.*s doesn't compare with %.*s\n", c.name,
                                    val::shown_str(v));
            v = read;
        }
        std::sort(values.begin(), values.end(), precedes);
        const auto same = [](const val& a, const val& b) { return !precedes(a, b); };
        values.size = std::unique(values.begin(), values.end(), same) - values.begin();
        return true;
    }

    // Which one of several values a comparison that fits any or all of them depends on. An integer
    // is neither below nor above NaN, which comes last: it fits no such comparison. Null: nothing
    // fits.
    static const val* decisive(const column& c, const operands& values, quantifier q, bool below) {
        u64 count = values.size;
        const val& last = values[count - 1];
        if (c.type.is_integer() && !(last == last)) {
            if (q != quantifier::any || --count == 0) return nullptr;
        }
        return &values[below == (q == quantifier::any) ? count - 1 : 0];
    }

    // ---- selections

    void find_range(const column& c, const int_range& wanted, id_list& out) const {
        const int_range held = common(wanted, range_of(c.type));
        if (held.empty()) return;
        const val first = val::val_x2val(val(u64(held.from)), c.type);
        const val last = val::val_x2val(val(u64(held.to)), c.type);
        if (held.from == held.to) {
            table.find_id(c.name, op_type::eq, first, {}, out);
        } else {
            table.find_id(c.name, op_type::btw_lege, first, last, out);
        }
    }

    void find(const column& c, op_type op, const val& v, id_list& out) const {
        if (c.type.is_integer()) {
            find_range(c, matching(op, v), out);
        } else {
            table.find_id(c.name, op, v, {}, out);
        }
    }

    // Rows that hold one of the values, in the order of their ids.
    void find_each(const column& c, const operands& values, id_list& out) const {
        for (const val& v : values) {
            id_list found;
            find(c, op_type::eq, v, found);
            for (const u64 id : found) out.push_back(id);
        }
        std::sort(out.begin(), out.end());
    }

    void find_others(const column& c, id_list& excluded, id_list& out) const {
        id_list all;
        table.find_id(c.name, op_type::all, {}, {}, all);
        tab::id_complement(all, excluded, out, true);
    }

    // ---- conditions on a column

    bool compare(const column& c, const node& relation, id_list& out) {
        operands values;
        quantifier q = quantifier::none;
        for (const node& part : children(relation)) {
            if (q == quantifier::none) q = quantifier_of(part);
            if (!add_operands(part, values)) return false;
        }
        if (values.size == 0) return q == quantifier::any || refuse_nothing(c);
        if (!prepare(c, values)) return false;

        const node& sign = *relation.first();
        if (*sign.start == '=' || *sign.start == '!') {
            id_list equal;
            const bool negated = *sign.start == '!';
            // Nothing equals two values at once, and everything differs from one of two.
            const bool one_by_one = q == quantifier::none || negated == (q == quantifier::all);
            if (one_by_one || values.size == 1) find_each(c, values, equal);
            if (negated) {
                find_others(c, equal, out);
            } else {
                out.swap(equal);
            }
            return true;
        }
        const op_type op = comparison_of(sign);
        const val* v = decisive(c, values, q, op == op_type::lt || op == op_type::le);
        if (v) find(c, op, *v, out);
        return true;
    }

    bool among(const column& c, const node& list, id_list& out) {
        operands values;
        for (const node& part : children(list))
            if (!add_operands(part, values)) return false;
        const bool negated = has_literal(list, "not");
        if (values.size == 0) return !negated || refuse_nothing(c);
        if (!prepare(c, values)) return false;
        id_list found;
        find_each(c, values, found);
        if (negated) {
            find_others(c, found, out);
        } else {
            out.swap(found);
        }
        return true;
    }

    bool extremes(const column& c, const node& extreme, id_list& out) const {
        const bool largest = has_literal(extreme, "max");
        const node* digits = child(extreme, r_uint_dec);
        const u64 count = digits ? eval_count(*digits) : 1;
        table.find_id(c.name, largest ? op_type::max_k : op_type::min_k, val(count), {}, out);
        return true;
    }

    // ---- conditions without a column in front

    // One side of a between: its values, and the sign between them and the column.
    struct side {
        operands values;
        quantifier q = quantifier::all;
        const node* sign = nullptr;
    };

    bool between(const node& condition, id_list& out) {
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
        const val* const lowest = decisive(c, lower.values, lower.q, false);
        const val* const highest = decisive(c, upper.values, upper.q, true);
        if (!lowest || !highest) return true;
        const val &from = *lowest, &to = *highest;
        const bool with_from = lower.sign->length == 2, with_to = upper.sign->length == 2;
        if (c.type.is_integer()) {
            find_range(c,
                       {matching(with_from ? op_type::ge : op_type::gt, from).from,
                        matching(with_to ? op_type::le : op_type::lt, to).to},
                       out);
            return true;
        }
        const op_type op = with_from ? (with_to ? op_type::btw_lege : op_type::btw_ltge)
                                     : (with_to ? op_type::btw_legt : op_type::btw_ltgt);
        table.find_id(c.name, op, from, to, out);
        return true;
    }

    bool at_positions(const node& positions, id_list& out) const {
        val numbers[2];
        u64 given = 0;
        for (const node& part : children(positions))
            if (part.type == r_uint_dec) numbers[given++] = val(eval_count(part));
        const char keyword = *positions.start;
        const op_type op = keyword == 'n'   ? op_type::nth
                           : keyword == 'r' ? op_type::range
                           : keyword == 'f' ? (given ? op_type::first_k : op_type::first)
                                            : (given ? op_type::last_k : op_type::last);
        table.find_range_id(op, numbers[0], numbers[1], out);
        return true;
    }

    disk::db& database;
    const tab& table;
    const row_scope* outer;
};

}  // namespace

bool select_where(disk::db& database, const tab* table, const node* where, id_list& out,
                  const row_scope* outer) {
    if (!table) return !where;
    const node* condition = where ? child(*where, r_where_cond) : nullptr;
    if (condition) return conditions(database, *table, outer).fulfil(*condition, out);
    table->all_id(out);
    return true;
}

}  // namespace vor::db::sql
