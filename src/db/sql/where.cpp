// Conditions to row ids. Each comparison is one selection on one column; && and || combine the ids.
//
// A single selection gives rows in the order of their values, everything combined in the order of
// their ids.
//
// The conditions of a && chain race: the indexes hand out ever more of their rows, until one has no
// more. What the others say of these few is looked up in their cells. So a chain costs what its
// strictest condition does, and nobody needs to know beforehand which one that is.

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

struct column {
    xstring name;
    val_info type;
};

// A condition whose operands are known.
struct choice {
    struct stretch {
        op_type op;
        val a, b;
    };

    // Rows that one of these selects: a single one, or equality with values in ascending order. For
    // positions there is no column.
    column on;
    adt::vector<stretch> any;
    bool others = false;  // the rest of the table instead

    // Or one in brackets: rows that fulfil all of one of these, ...
    adt::vector<adt::vector<choice>> chains;
    // ... or those that it was found to select.
    bool listed = false;
    id_list ids;

    // Whether a cell alone tells if its row is among them.
    bool is_told_by_cells() const {
        const auto compares = [](const stretch& s) {
            return s.op >= op_type::eq && s.op <= op_type::btw_ltgt;
        };
        return !chains.size && !listed && std::all_of(any.begin(), any.end(), compares);
    }

    // Whether its rows come in the order of their values.
    bool is_stretch() const { return any.size == 1 && !others && is_told_by_cells(); }

    bool takes(const val& cell) const {
        if (any.size < 2) return (any.size && holds(any[0], cell)) != others;
        const auto before = [](const stretch& s, const val& v) { return precedes(s.a, v); };
        const stretch* at = std::lower_bound(any.begin(), any.end(), cell, before);
        return (at != any.end() && !precedes(cell, at->a)) != others;
    }

    static bool holds(const stretch& s, const val& cell) {
        const ends at(s);
        return (!at.lo || (at.above_lo ? precedes(*at.lo, cell) : !precedes(cell, *at.lo))) &&
               (!at.hi || (at.below_hi ? precedes(cell, *at.hi) : !precedes(*at.hi, cell)));
    }

    // "a > 5 && a < 9" is one stretch. False, without a change, for other conditions.
    bool join(const choice& b) {
        if (!is_stretch() || !b.is_stretch() || !(on.name == b.on.name) ||
            on.name == disk::row_id_name)
            return false;
        const stretch both[] = {any[0], b.any[0]};
        ends at(both[0]);
        const ends other(both[1]);
        if (other.lo && (!at.lo || precedes(*at.lo, *other.lo) ||
                         (other.above_lo && !precedes(*other.lo, *at.lo)))) {
            at.lo = other.lo;
            at.above_lo = other.above_lo;
        }
        if (other.hi && (!at.hi || precedes(*other.hi, *at.hi) ||
                         (other.below_hi && !precedes(*at.hi, *other.hi)))) {
            at.hi = other.hi;
            at.below_hi = other.below_hi;
        }
        any[0] = at.between();
        return true;
    }

private:
    // Null: open to that side.
    struct ends {
        explicit ends(const stretch& s) {
            using disk::selection;
            const selection& code = selection::of_code(s.op);
            if (code.from != selection::open) lo = &s.a;
            if (code.to != selection::open)
                hi = code.to == selection::at_b || code.to == selection::before_b ? &s.b : &s.a;
            above_lo = code.from == selection::after_a;
            below_hi = code.to == selection::before_a || code.to == selection::before_b;
        }

        stretch between() const {
            if (!hi) return {above_lo ? op_type::gt : op_type::ge, *lo, {}};
            if (!lo) return {below_hi ? op_type::lt : op_type::le, *hi, {}};
            const op_type op = above_lo ? (below_hi ? op_type::btw_ltgt : op_type::btw_legt)
                                        : (below_hi ? op_type::btw_ltge : op_type::btw_lege);
            return {op, *lo, *hi};
        }

        const val* lo = nullptr;
        const val* hi = nullptr;
        bool above_lo = false;
        bool below_hi = false;
    };
};

// Adds a condition to those that must be fulfilled as well.
void require(adt::vector<choice>& chain, choice&& next) {
    for (choice& c : chain)
        if (c.join(next)) return;
    chain.push_back(std::move(next));
}

// Combines what two lists hold, then what another two do, then four with four: thousands of them
// would copy a single list too often.
class united {
public:
    void add(id_list& found) {
        lists.push_back(std::move(found));
        for (u64 n = ++count; n % 2 == 0; n /= 2) combine_last();
    }
    void take(id_list& out) {
        while (lists.size > 1) combine_last();
        if (lists.size) out.swap(lists[0]);
    }

private:
    void combine_last() {
        id_list both;
        tab::id_or(lists[lists.size - 2], lists[lists.size - 1], both, false);
        lists[--lists.size - 1].swap(both);
    }

    adt::vector<id_list> lists;
    u64 count = 0;
};

// The conditions of one where clause.
class conditions {
public:
    conditions(disk::db& database, const tab& table, const row_scope* outer)
        : database(database), table(table), outer(outer) {}

    // A where_cond: chains of && with || between them.
    bool fulfil(const node& where_cond, id_list& out) {
        const node& any_of = *where_cond.first();
        if (any_of.single()) return fulfil_all(*any_of.first(), out);
        united lists;
        for (const node& chain : children(any_of)) {
            if (chain.type != r_where_and_expr) continue;
            id_list found;
            if (!fulfil_all(chain, found)) return false;
            lists.add(found);
        }
        lists.take(out);
        return true;
    }

    // The same, but where it is quicker only rows that can be among the first ones. These are
    // sought from two sides: among the rows that fulfil the conditions, and among those that come
    // first.
    bool fulfil(const node& where_cond, const first_wanted& first, id_list& out) {
        const u64 many = table.rows() / 16;
        const node& chain = *where_cond.first()->first();
        if (!where_cond.first()->single() || first.count >= many || first.by == disk::row_id_name)
            return fulfil(where_cond, out);
        const bool single = chain.single();
        const node* inner = single ? child(*chain.first(), r_where_cond) : nullptr;
        if (inner) return fulfil(*inner, first, out);
        adt::vector<choice> all;
        for (const node& part : children(chain)) {
            if (part.type != r_where_pri_expr) continue;
            choice next;
            if (!prepare_ahead(part, next) || !next.is_told_by_cells())
                return fulfil(where_cond, out);
            require(all, std::move(next));
        }
        if (single && !first.by.length && all[0].is_stretch()) {
            const choice::stretch& s = all[0].any[0];
            table.find_id(all[0].on.name, s.op, s.a, s.b, out, {.most = first.count});
            return true;
        }
        for (u64 most = std::max<u64>(64, first.count + 1); most < many; most *= 4) {
            if (find_first(all, first, most, out)) {
                single ? put_in_order(all[0], out) : std::sort(out.begin(), out.end());
                return true;
            }
            for (choice& c : all) {
                if (!find(c, out, most)) continue;
                if (single) return true;
                std::sort(out.begin(), out.end());
                for (choice& other : all)
                    if (&other != &c && out.size) narrow(other, out);
                return true;
            }
        }
        return fulfil(where_cond, out);
    }

private:
    // What a condition compares with: distinct values of the column's type in ascending order. For
    // an integer column they stay as they are written, since 300 is no u08 and 1.5 no integer.
    using operands = adt::vector<val>;

    static constexpr u64 everything = ~u64{0};

    // ---- Chains

    // No condition is looked at behind one that leaves no row: what is wrong with it doesn't matter
    // then. Those that nothing is wrong with are fulfilled together with the ones before them.
    bool fulfil_all(const node& chain, id_list& out) {
        if (chain.single()) return fulfil_one(*chain.first(), out);
        adt::vector<choice> together;
        bool begun = false;
        for (const node& part : children(chain)) {
            if (part.type != r_where_pri_expr) continue;
            choice next;
            if (!together.size || !prepare_ahead(part, next)) {
                if (together.size) {
                    fulfil_together(together, begun, out);
                    if (out.size == 0) return true;
                    begun = true;
                    together = {};
                }
                next = {};
                if (!prepare(part, next)) return false;
            }
            require(together, std::move(next));
        }
        fulfil_together(together, begun, out);
        return true;
    }

    bool fulfil_one(const node& condition, id_list& out) {
        if (const node* inner = child(condition, r_where_cond)) return fulfil(*inner, out);
        choice wanted;
        if (!prepare(condition, wanted)) return false;
        find(wanted, out);
        return true;
    }

    // Of the rows that there are, or of the whole table before there are any.
    void fulfil_together(adt::vector<choice>& all, bool begun, id_list& ids) {
        const u64 done = begun ? all.size : find_fewest(all, ids);
        if (!std::is_sorted(ids.begin(), ids.end())) std::sort(ids.begin(), ids.end());
        for (u64 i = 0; i < all.size && ids.size; ++i)
            if (i != done) narrow(all[i], ids);
    }

    // The race. Answers whose rows these are.
    u64 find_fewest(adt::vector<choice>& all, id_list& ids) {
        const u64 many = all.size > 1 ? table.rows() / 16 : 0;
        for (u64 most = 64; most < many; most *= 4)
            for (u64 i = 0; i < all.size; ++i)
                if (find(all[i], ids, most)) return i;
        find(all[0], ids);
        return 0;
    }

    // Leaves those of the rows, which are in the order of their ids, that fulfil the condition. An
    // index gives many ids in the time that the cells of a few rows take.
    void narrow(choice& wanted, id_list& ids) {
        constexpr u64 few = 64, ids_for_a_cell = 8;
        const u64 rows = table.rows();
        if (wanted.chains.size && wanted.chains.size * ids.size < rows) {
            united lists;
            for (adt::vector<choice>& chain : wanted.chains) {
                id_list some = ids;
                fulfil_together(chain, true, some);
                lists.add(some);
            }
            ids.resize(0);
            return lists.take(ids);
        }
        if (ids.size < few && check(wanted, ids)) return;
        const u64 most = ids.size < rows / ids_for_a_cell ? ids.size * ids_for_a_cell : everything;
        id_list found, both;
        if (!find_selected(wanted, found, most)) {
            if (check(wanted, ids)) return;
            find_selected(wanted, found);
        }
        const auto combine = wanted.others ? tab::id_complement : tab::id_and;
        combine(ids, found, both, false);
        ids.swap(both);
    }

    // By the cells of the rows. False, without a change, when these can't tell.
    bool check(const choice& wanted, id_list& ids) const {
        if (!wanted.is_told_by_cells()) return false;
        const bool by_id = wanted.on.name == disk::row_id_name;
        adt::vector<val> cells;
        if (!by_id && !table.select_from_id(wanted.on.name, ids, cells)) return false;
        u64 kept = 0;
        for (u64 i = 0; i < ids.size; ++i)
            if (wanted.takes(by_id ? val(ids[i]) : cells[i])) ids[kept++] = ids[i];
        ids.size = kept;
        return true;
    }

    // ---- The rows that fulfil a condition

    // False when there are so many or more, or when that would have to be counted: out is of no use
    // then.
    bool find(choice& wanted, id_list& out, u64 most = everything) {
        if (!wanted.others) return find_selected(wanted, out, most);
        if (most != everything) return false;
        id_list all, excluded;
        find_selected(wanted, excluded);
        table.find_id(wanted.on.name, op_type::all, {}, {}, all);
        tab::id_complement(all, excluded, out, true);
        return true;
    }

    // The same without regard to others.
    bool find_selected(choice& wanted, id_list& out, u64 most = everything) {
        out.resize(0);
        if (wanted.listed) {
            if (wanted.ids.size >= most) return false;
            out.swap(wanted.ids);
            return true;
        }
        if (wanted.chains.size) {
            if (most != everything) return false;
            find_any(wanted.chains, out);
            return true;
        }
        if (wanted.any.size && is_of_positions(wanted.any[0]))
            return find_positions(wanted.any[0], out, most);
        for (const choice::stretch& s : wanted.any) {
            id_list found;
            table.find_id(wanted.on.name, s.op, s.a, s.b, found, {.most = most - out.size});
            if (out.size == 0) {
                out.swap(found);
            } else {
                for (const u64 id : found) out.push_back(id);
            }
            if (out.size >= most) return false;
        }
        if (wanted.any.size > 1) std::sort(out.begin(), out.end());
        return true;
    }

    void find_any(adt::vector<adt::vector<choice>>& chains, id_list& out) {
        united lists;
        for (adt::vector<choice>& chain : chains) {
            id_list found;
            fulfil_together(chain, false, found);
            lists.add(found);
        }
        lists.take(out);
    }

    static bool is_of_positions(const choice::stretch& s) {
        return disk::selection::of_code(s.op).of == disk::selection::by_position;
    }

    bool find_positions(const choice::stretch& s, id_list& out, u64 most) const {
        const u64 a = u64(s.a), b = u64(s.b);
        const u64 count = s.op == op_type::range                                ? b - a + 1
                          : s.op == op_type::first_k || s.op == op_type::last_k ? a
                                                                                : 1;
        if (most != everything && count >= most) return false;
        table.find_range_id(s.op, s.a, s.b, out);
        return true;
    }

    // Looks for them among so many rows that come first. False when others may belong to them.
    bool find_first(const adt::vector<choice>& all, const first_wanted& first, u64 most,
                    id_list& out) const {
        const choice* own = nullptr;
        for (const choice& c : all)
            if (c.is_stretch() && c.on.name == first.by) own = &c;
        out.resize(0);
        if (own) {
            const choice::stretch& s = own->any[0];
            table.find_id(first.by, s.op, s.a, s.b, out, {most, first.descending});
        } else if (first.by.length) {
            const op_type op = first.descending ? op_type::max_k : op_type::min_k;
            table.find_id(first.by, op, val(most), {}, out);
        } else {
            table.find_range_id(op_type::first_k, val(most), {}, out);
        }
        const bool is_end = out.size < most;
        id_list ends;
        if (out.size) ends.push_back(out[first.descending ? 0 : out.size - 1]);
        for (const choice& c : all)
            if (&c != own && out.size && !check(c, out)) return false;
        if (is_end) return true;
        if (out.size < first.count) return false;
        if (!first.by.length) return true;
        // Several rows can have the value of the last one.
        ends.push_back(out[first.descending ? out.size - first.count : first.count - 1]);
        adt::vector<val> cells;
        return table.select_from_id(first.by, ends, cells) &&
               adt::order<val>::cmp(cells[0], cells[1]) != 0;
    }

    // As the condition alone gives its rows.
    void put_in_order(const choice& wanted, id_list& ids) const {
        std::sort(ids.begin(), ids.end());
        adt::vector<val> cells;
        if (!wanted.is_stretch() || !table.select_from_id(wanted.on.name, ids, cells)) return;
        id_list places, sorted;
        for (u64 i = 0; i < ids.size; ++i) places.push_back(i);
        std::stable_sort(places.begin(), places.end(),
                         [&](u64 a, u64 b) { return precedes(cells[a], cells[b]); });
        for (const u64 place : places) sorted.push_back(ids[place]);
        ids.swap(sorted);
    }

    // ---- Getting to know a condition

    // Without a word, and only where nothing is wrong with it. What another select has to find
    // waits for its turn.
    bool prepare_ahead(const node& condition, choice& out) {
        const util::muted quiet;
        ++ahead;
        const bool done = prepare(condition, out);
        --ahead;
        return done;
    }

    bool prepare(const node& condition, choice& out) {
        const node& first = *condition.first();
        if (first.type == r_w_range_expr) return at_positions(first, out);
        if (first.type == r_w_btw_expr) return between(first, out);
        if (first.type != r_field_name) return in_brackets(*child(condition, r_where_cond), out);

        column& c = out.on;
        if (!find_column(first, c)) return false;
        const node* relation = child(condition, r_w_rel_expr);
        const node* list = child(condition, r_w_in_expr);
        const bool asks_equality =
            relation ? *relation->first()->start == '=' : list && !has_literal(*list, "not");
        if (!asks_equality && !has_order(c)) return false;
        if (relation) return compare(c, *relation, out);
        if (list) return among(c, *list, out);
        return extremes(*child(condition, r_w_miax_expr), out);
    }

    bool in_brackets(const node& where_cond, choice& out) {
        if (const node* condition = only(where_cond, r_where_pri_expr))
            return prepare(*condition, out);
        bool known = true;
        for (const node& chain : children(*where_cond.first())) {
            if (chain.type != r_where_and_expr) continue;
            out.chains.resize(out.chains.size + 1);
            for (const node& part : children(chain)) {
                if (part.type != r_where_pri_expr) continue;
                choice next;
                known = known && prepare_ahead(part, next);
                if (known) require(out.chains[out.chains.size - 1], std::move(next));
            }
        }
        if (known || ahead) return known;
        out.chains = {};
        out.listed = true;
        return fulfil(where_cond, out.ids);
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
        if (ahead) return false;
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

    static void add_range(const column& c, const int_range& wanted, choice& out) {
        const int_range held = common(wanted, range_of(c.type));
        if (held.empty()) return;
        const val first = val::val_x2val(val(u64(held.from)), c.type);
        const val last = val::val_x2val(val(u64(held.to)), c.type);
        if (held.from == held.to) {
            out.any.push_back({op_type::eq, first, {}});
        } else {
            out.any.push_back({op_type::btw_lege, first, last});
        }
    }

    static void add(const column& c, op_type op, const val& v, choice& out) {
        if (c.type.is_integer()) {
            add_range(c, matching(op, v), out);
        } else {
            out.any.push_back({op, v, {}});
        }
    }

    static void add_each(const column& c, const operands& values, choice& out) {
        for (const val& v : values) add(c, op_type::eq, v, out);
    }

    // ---- conditions on a column

    bool compare(const column& c, const node& relation, choice& out) {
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
            out.others = *sign.start == '!';
            // Nothing equals two values at once, and everything differs from one of two.
            const bool one_by_one = q == quantifier::none || out.others == (q == quantifier::all);
            if (one_by_one || values.size == 1) add_each(c, values, out);
            return true;
        }
        const op_type op = comparison_of(sign);
        const val* v = decisive(c, values, q, op == op_type::lt || op == op_type::le);
        if (v) add(c, op, *v, out);
        return true;
    }

    bool among(const column& c, const node& list, choice& out) {
        operands values;
        for (const node& part : children(list))
            if (!add_operands(part, values)) return false;
        out.others = has_literal(list, "not");
        if (values.size == 0) return !out.others || refuse_nothing(c);
        if (!prepare(c, values)) return false;
        add_each(c, values, out);
        return true;
    }

    static bool extremes(const node& extreme, choice& out) {
        const bool largest = has_literal(extreme, "max");
        const node* digits = child(extreme, r_uint_dec);
        const u64 count = digits ? eval_count(*digits) : 1;
        out.any.push_back({largest ? op_type::max_k : op_type::min_k, val(count), {}});
        return true;
    }

    // ---- conditions without a column in front

    // One side of a between: its values, and the sign between them and the column.
    struct side {
        operands values;
        quantifier q = quantifier::all;
        const node* sign = nullptr;
    };

    bool between(const node& condition, choice& out) {
        side left, right;
        side* at = &left;
        column& c = out.on;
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
            add_range(c,
                      {matching(with_from ? op_type::ge : op_type::gt, from).from,
                       matching(with_to ? op_type::le : op_type::lt, to).to},
                      out);
            return true;
        }
        const op_type op = with_from ? (with_to ? op_type::btw_lege : op_type::btw_ltge)
                                     : (with_to ? op_type::btw_legt : op_type::btw_ltgt);
        out.any.push_back({op, from, to});
        return true;
    }

    static bool at_positions(const node& positions, choice& out) {
        val numbers[2];
        u64 given = 0;
        for (const node& part : children(positions))
            if (part.type == r_uint_dec) numbers[given++] = val(eval_count(part));
        const char keyword = *positions.start;
        const op_type op = keyword == 'n'   ? op_type::nth
                           : keyword == 'r' ? op_type::range
                           : keyword == 'f' ? (given ? op_type::first_k : op_type::first)
                                            : (given ? op_type::last_k : op_type::last);
        out.any.push_back({op, numbers[0], numbers[1]});
        return true;
    }

    disk::db& database;
    const tab& table;
    const row_scope* outer;
    u32 ahead = 0;  // conditions are looked at before their turn
};

}  // namespace

bool select_where(disk::db& database, const tab* table, const node* where, id_list& out,
                  const row_scope* outer, const first_wanted* first) {
    if (!table) return !where;
    const node* condition = where ? child(*where, r_where_cond) : nullptr;
    if (condition) {
        conditions all(database, *table, outer);
        return first ? all.fulfil(*condition, *first, out) : all.fulfil(*condition, out);
    }
    table->all_id(out);
    return true;
}

}  // namespace vor::db::sql
