#include "db/sql/expr.h"

#include <algorithm>
#include <string>

#include "algorithm/code_point.h"
#include "db/fn.h"
#include "db/sql/literals.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::col_op;
using disk::val;
using col = dataset::col;

namespace {

constexpr struct {
    xstring_view sign;
    col_op op;
} operators[] = {
    {"+", col_op::plus},     {"-", col_op::subtract}, {"*", col_op::mul},
    {"/", col_op::div},      {"%", col_op::mod},      {"<<", col_op::shift_l},
    {">>", col_op::shift_r}, {"&", col_op::bit_and},  {"|", col_op::bit_or},
    {"^", col_op::bit_xor},  {">", col_op::rlt_gt},   {">=", col_op::rlt_ge},
    {"<", col_op::rlt_lt},   {"<=", col_op::rlt_le},  {"==", col_op::rlt_eqt},
    {"!=", col_op::rlt_neq}, {"&&", col_op::lgc_and}, {"||", col_op::lgc_or},
};

col_op operator_named(const xstring_view& sign) {
    for (const auto& row : operators)
        if (sign == row.sign) return row.op;
    return col_op::agn;
}

// ---- names

bool is_in_brackets(const xstring& column, const xstring_view& name) {
    return column.length && column.data[0] == '[' && stored_name(column) == name;
}

// Of columns with the same name the last one is meant: later values replace earlier ones.
u64 last_index_of(const dataset& set, const xstring_view& name) {
    for (u64 i = set.cols(); i > 0; --i)
        if (set.names[i - 1] == name) return i - 1;
    for (u64 i = set.cols(); i > 0; --i)
        if (is_in_brackets(set.names[i - 1], name)) return i - 1;
    return dataset::npos;
}

const val* find_in_row(const row_scope& scope, xstring_view name) {
    if (scope.marked) {
        if (name.length == 0 || name.data[0] != '_') return nullptr;
        name = {name.data + 1, name.length - 1};
    }
    const u64 column = last_index_of(scope.set, name);
    return column == dataset::npos ? nullptr : &scope.set.at(scope.row, column);
}

// ---- operators

bool is_logic(col_op op) {
    return op == col_op::lgc_and || op == col_op::lgc_or;
}

// Whether all are results of comparisons. One that decides its row isn't changed by later operands.
bool are_verdicts(const col& a) {
    return std::all_of(a.values.begin(), a.values.end(), [](const val& v) {
        return v.info() == disk::column_type<u8>::info && u8(v) <= 1;
    });
}

// Without rows there is nothing to compute, and that is no failure.
bool combine(col_op op, col& a, const col& b, const row_source& rows) {
    if (a.rows() && b.rows()) return col::eval(op, a, b, rows.each);
    if (rows.rows() == 0) {
        a.resize(0);
        return true;
    }
    if (op != col_op::bit_or || a.rows()) return util::refuse("an operand has no value.\n");
    a = b;
    return true;
}

bool eval(const node& part, const row_source& rows, col& out);

// Evaluates operands with operators of one level between them, from left to right.
bool eval_operators(const node& level, const row_source& rows, col& out) {
    const node* sign_start = nullptr;
    const node* sign_end = nullptr;
    for (const node& part : children(level)) {
        if (part.type == r_igs) continue;
        if (part.type == r_literal) {  // ">=" is two of them
            if (!sign_start) sign_start = &part;
            sign_end = &part;
            continue;
        }
        if (!sign_start) {
            if (!eval(part, rows, out)) return false;
            continue;
        }
        const char* sign = sign_start->start;
        const col_op op = operator_named({sign, u64(sign_end->end() - sign)});
        sign_start = nullptr;
        col operand;
        if (rows.each && is_logic(op) && !are_verdicts(out)) return false;
        if (!eval(part, rows, operand) || !combine(op, out, operand, rows)) return false;
        if (is_logic(op) && out.decided(op)) return true;
    }
    return true;
}

bool apply_sign(char sign, col& out, bool each) {
    if (out.rows() == 0) return true;
    switch (sign) {
        case '!':
            return col::eval(col_op::lgc_not, out, each);
        case '~':
            return col::eval(col_op::bit_not, out, each);
        case '-':
            return col::eval(col_op::minus, out, each);
        default:
            return true;
    }
}

// Any number of signs in a row, without recursion.
bool eval_unary(const node& unary, const row_source& rows, col& out) {
    std::string signs;
    const node* at = &unary;
    while (const node* operand = child(*at, r_unary_expr)) {
        signs += *at->start;
        at = operand;
    }
    if (!eval(*at, rows, out)) return false;
    return std::all_of(signs.rbegin(), signs.rend(),
                       [&](char sign) { return apply_sign(sign, out, rows.each); });
}

// ---- names and functions

bool unknown_field(const xstring& name) {
    util::refuse("not exists field named %.*s\n", name);
    return (name == "null" || name == "NULL") && util::refuse("no column takes NULL.\n");
}

// The table may have it, but not the result: select name from emp order by pay asc.
bool unknown_in_result(const xstring& name) {
    unknown_field(name);
    return util::refuse("the steps after a select see only the columns that it shows.\n");
}

// Inside an exists, a column of the rows around it may have been meant.
bool explain_exists(const row_source& rows) {
    return rows.scope &&
           util::refuse("an exists sees only its table and what the select around it shows.\n");
}

bool eval_field(const node& field, const row_source& rows, col& out) {
    const node& name_node = *field.first();
    const xstring name = fot_name(name_node);
    if (const val* value = find_in(rows.scope, name)) {
        out.add(dataset::no_row, *value);
        return true;
    }
    if (rows.set) {
        const u64 column =
            rows.each ? last_index_of(*rows.set, name) : column_of(rows.set->names, name_node);
        if (column == dataset::npos) return unknown_in_result(name);
        out.resize(rows.rows());
        for (u64 i = 0; i < rows.rows(); ++i) {
            const dataset::row& line = rows.set->row_at(rows.from + i);
            out.ids[i] = line.id;
            out.values[i] = line.values[column];
        }
        return true;
    }
    if (!rows.table || !rows.table->is_exists_field(name))
        return unknown_field(name) || explain_exists(rows);
    if (rows.constant)
        return util::refuse(
                   "the field named %.*s is no constant (inner on a > b compares columns).\n",
                   name) ||
               explain_exists(rows);
    if (rows.unread) return false;
    if (rows.ids->size == 0) return true;
    if (!rows.table->select_from_id(name, *rows.ids, out.values) && !(name == disk::row_id_name))
        return false;
    out.ids.reserve_raw(rows.ids->size);
    out.ids = *rows.ids;
    return true;
}

// Functions about the rows themselves: their positions, their ids, their table's last id.
bool eval_row_fn(const xstring_view& name, const row_source& rows, col& out) {
    if (name == "now_id") {
        if (!rows.table) return util::refuse("now_id() needs a table.\n");
        out.add(dataset::no_row, val(rows.table->now_id()));
        return true;
    }
    if (rows.constant) return util::refuse("%.*s() is no constant.\n", name);
    out.resize(rows.rows());
    for (u64 i = 0; i < rows.rows(); ++i) {
        const u64 id = rows.set ? rows.set->row_at(rows.from + i).id : (*rows.ids)[i];
        out.ids[i] = name == "id" ? id : i;
        out.values[i] = val(out.ids[i]);
    }
    return true;
}

// Whether it is the same for every row.
bool is_constant(const node& part, const row_source& rows) {
    return !any_within(part, [&](const node& n) {
        if (n.type == r_field) return !find_in(rows.scope, fot_name(n));
        return n.type == r_fn_name && (n.text() == "id" || n.text() == "row_id");
    });
}

// Functions whose result can replace the values it was made of: f(a, b, c) is f(f(a, b), c).
bool goes_on_from_its_result(const xstring_view& fn) {
    return fn == "sum" || fn == "product" || fn == "min" || fn == "max";
}

util::threshold block_rows{"rows of a function's block", 8192, 3};

// Evaluates such a function over a stored column in blocks of rows, so that the whole column is
// never in memory. Each block begins with the last row of the one before, its value replaced by the
// result so far: for floats as a double, or it would be rounded each time.
bool eval_in_blocks(fn_evaluator fn, const xstring& column, const row_source& rows, col& out) {
    disk::val_info type;
    const bool of_floats = rows.table->vi_of(column, type) && type.is_float();
    adt::vector<col> block;
    block.resize(1);
    disk::id_list& ids = block[0].ids;
    for (u64 from = 0, to = 0; to < rows.rows(); from = to - 1) {
        to = from + block_rows < rows.rows() ? from + block_rows : rows.rows();
        ids.resize(to - from);
        std::copy(rows.ids->begin() + from, rows.ids->begin() + to, ids.begin());
        if (!rows.table->select_from_id(column, ids, block[0].values)) return false;
        val& first = block[0].values[0];
        if (from) first = std::move(out.values[0]);
        if (of_floats) first = val::val_x2dbl(first, false);
        out.resize(0);
        if (!fn(out, block)) return false;
        if (out.values[0].is_null()) return true;
    }
    if (of_floats) out.values[0] = val::val_x2val(out.values[0], type);
    return true;
}

// Totals of a whole table that don't need all its cells: count(a), count(1) and, by an index,
// count_unique(a) and, at its ends, max(a) and min(a). False for anything else. An index won't do
// for floats: NaN would be at an end, and equals nothing.
bool known_total(const node& call, const row_source& rows, val& out) {
    const xstring_view fn = call.first()->text();
    const node* list = child(call, r_arg_lst);
    const node* column = list ? column_in(*list, rows) : nullptr;
    const node* constant = list ? only(*list, r_constant) : nullptr;
    if (fn == "count" && (column || (constant && !eval_constant(*constant).is_null()))) {
        out = val(rows.table->rows());
        return true;
    }
    const bool counts = fn == "count_unique";
    if (!column || !(counts || fn == "max" || fn == "min")) return false;
    const disk::op_type op = counts        ? disk::op_type::one_each
                             : fn == "max" ? disk::op_type::max
                                           : disk::op_type::min;
    const xstring name = fot_name(*column);
    disk::val_info type;
    disk::id_list found;
    adt::vector<val> cell;
    if (name == disk::row_id_name || !rows.table->vi_of(name, type) || type.is_float() ||
        !rows.table->find_id(name, op, {}, {}, found) ||
        !(counts || rows.table->select_from_id(name, found, cell)))
        return false;
    out = counts ? val(found.size) : std::move(cell[0]);
    return true;
}

bool eval_fn(const node& call, const row_source& rows, col& out) {
    const xstring_view name = call.first()->text();
    if (rows.unread && (name == "count" || !is_constant(call, rows))) {
        out.add(dataset::no_row, val());
        return known_total(call, rows, out.values[0]);
    }
    const fn_evaluator fn = find_fn(name);
    adt::vector<col> arguments;
    bool empty = false;
    if (const node* list = child(call, r_arg_lst)) {
        if (const node* column = column_in(*list, rows)) {
            if (name == "count") {  // as many values as there are rows: no need to read them
                out.add(dataset::no_row, val(rows.rows()));
                return true;
            }
            const xstring stored = fot_name(*column);
            if (rows.table && rows.rows() > block_rows && stored != disk::row_id_name &&
                goes_on_from_its_result(name)) {
                if (!eval_in_blocks(fn, stored, rows, out)) return false;
                if (!out.values[0].is_null()) return true;
                out.resize(0);  // a partial total was too large: the whole one may fit
            }
        }
        for (const node& part : children(*list)) {
            if (part.type != r_expr) continue;
            arguments.resize(arguments.size + 1);
            col& argument = arguments[arguments.size - 1];
            if (!eval_expr(part, rows, argument)) return false;
            empty = empty || argument.rows() == 0;
        }
    }
    if (!fn) return eval_row_fn(name, rows, out);
    const bool has_rows = rows.set || (rows.table && !rows.constant);
    if (name == "count" && has_rows && arguments.size == 1 && arguments[0].rows() == 1 &&
        is_constant(*child(call, r_arg_lst), rows)) {
        out.add(dataset::no_row, val(rows.rows()));
        return true;
    }
    if (empty && rows.rows() == 0 && !(name == "count")) return true;
    const u64 said = util::lines_said();
    if (fn(out, arguments)) return out.rows() || !rows.unread;  // without a value it needs rows
    return said == util::lines_said() &&
           util::refuse("the function %.*s doesn't take these arguments.\n", name);
}

// NULL, after a message, when the literal is too large for a value.
val eval_literal(const node& constant) {
    val value = eval_constant(constant);
    if (!value.is_null()) return value;
    const xstring_view text = constant.text(), shown = algorithm::beginning(text, 40);
    util::refuse(shown.length < text.length ? "too large: %.*s...\n" : "too large: %.*s\n", shown);
    return value;
}

bool eval_primary(const node& primary, const row_source& rows, col& out) {
    for (const node& part : children(primary)) {
        switch (part.type) {
            case r_constant:
                out.add(0, eval_literal(part));
                return !out.values[0].is_null();
            case r_field:
                return eval_field(part, rows, out);
            case r_fn_expr:
                return eval_fn(part, rows, out);
            case r_expr:
                return eval_expr(part, rows, out);
        }
    }
    return false;
}

bool eval(const node& part, const row_source& rows, col& out) {
    const node* at = &part;
    while (at->type != r_pri_expr && at->single()) at = at->first();
    if (at->type == r_pri_expr) return eval_primary(*at, rows, out);
    if (at->type == r_unary_expr) return eval_unary(*at, rows, out);
    return eval_operators(*at, rows, out);
}

}  // namespace

const val* find_in(const row_scope* scope, const xstring& name) {
    const val* found = nullptr;
    for (; scope && !found; scope = scope->outer) found = find_in_row(*scope, name);
    return found;
}

bool eval_expr(const node& expr, const row_source& rows, col& out) {
    return eval(*expr.first(), rows, out);
}

const node* column_in(const node& part, const row_source& rows) {
    const node* name = only(part, r_field_name);
    if (!name || rows.constant || find_in(rows.scope, fot_name(*name))) return nullptr;
    const bool is_there = rows.set ? column_of(rows.set->names, *name) != dataset::npos
                                   : rows.table && rows.table->is_exists_field(fot_name(*name));
    return is_there ? name : nullptr;
}

bool calls_function(const node& part, const char* name) {
    return any_within(part, [&](const node& n) { return n.type == r_fn_name && n.text() == name; });
}

xstring name_of_expr(const node& expr) {
    const node* alias = child(expr, r_field_name);
    return alias ? fot_name(*alias) : xstring(expr.text());
}

bool eval_constant_expr(const node& constant_expr, const disk::tab* table, const row_scope* scope,
                        val& out) {
    if (const node* literal = only(constant_expr, r_constant)) {
        out = eval_literal(*literal);
        return !out.is_null();
    }

    static const disk::id_list no_ids;
    col values;
    const row_source rows{.table = table, .ids = &no_ids, .constant = true, .scope = scope};
    if (!eval(*constant_expr.first(), rows, values)) return false;
    out = values.val_at(0);
    return true;
}

col_op operator_of(const node& agn_expr) {
    for (const node& part : children(agn_expr))
        if (part.type == r_literal) return operator_named(part.text());
    return col_op::agn;
}

bool is_called(const xstring& column, const xstring& name) {
    return column == name || is_in_brackets(column, name);
}

u64 column_of(const disk::name_list& columns, const node& name) {
    const xstring text = fot_name(name);
    for (u64 i = 0; i < columns.size; ++i)
        if (columns[i] == text) return i;
    for (u64 i = 0; i < columns.size; ++i)
        if (is_in_brackets(columns[i], text)) return i;
    return dataset::npos;
}

bool find_column(const dataset& set, const node& name, u64& out) {
    out = column_of(set.names, name);
    return out != dataset::npos || unknown_in_result(fot_name(name));
}

bool find_columns(const dataset& set, const node& list, adt::vector<u64>& out) {
    for (const node& part : children(list)) {
        if (part.type != r_field_name) continue;
        out.push_back(0);
        if (!find_column(set, part, out[out.size - 1])) return false;
    }
    return true;
}

xstring stored_name(const xstring& name) {
    if (name.length < 2 || name.data[0] != '[') return name;
    for (u64 i = 1; i < name.length; ++i) {
        if (name.data[i] != ']') continue;
        return i + 1 == name.length ? from_bs({name.data + 1, name.length - 2}) : name;
    }
    return name;
}

}  // namespace vor::db::sql
