// insert, update, delete, and atom_exec, which runs several of them as one.

#include <algorithm>

#include "db/disk/large_change.h"
#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/where.h"
#include "disk_adt/damage_watch.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::sql {

using disk::col_op;
using disk::large_change;
using disk::val;
using col = dataset::col;

// ---- insert

namespace {

// Collects rows for a table, since inserting many at once is faster than one by one.
class row_batch {
public:
    explicit row_batch(tab& table, tab::first_rows* first = nullptr) : table(table), first(first) {}

    bool resolve(const disk::name_list& names) { return table.resolve(names, target); }
    bool is_resolved() const { return target.size != 0; }

    void add(val value) { values.push_back(std::move(value)); }

    // Returns false when the row has the wrong number of values, or rows were refused.
    bool end_row() {
        if (values.size - whole != target.size)
            return util::refuse("%lu values for %lu fields.\n", values.size - whole, target.size);
        whole = values.size;
        return whole < most * target.size || insert();
    }

    // Inserts all rows but the one that has begun.
    bool insert() {
        if (whole == 0) return true;
        adt::vector<val> begun;
        for (u64 i = whole; i < values.size; ++i) begun.push_back(std::move(values[i]));
        values.size = whole;
        const u64 rows = whole / target.size;
        const u64 taken = first ? first->add(target, values) : table.insert_rows(target, values);
        values.size = whole = 0;
        for (val& v : begun) add(std::move(v));
        return taken == rows;
    }

private:
    static inline util::threshold most{"rows inserted at once", 256, 2};

    tab& table;
    tab::first_rows* const first;
    tab::row_target target;
    adt::vector<val> values;
    u64 whole = 0;  // how many of them belong to complete rows
};

}  // namespace

// Rows collected in `first` aren't in the table yet, so now_id() is refused for them.
bool insert_values(const node& insert, tab& table, tab::first_rows* first) {
    disk::name_list names;
    row_batch rows(table, first);
    for (const node& part : children(insert)) {
        if (part.type == r_field_name) {
            names.push_back(fot_name(part));
        } else if (part.type == r_constant_expr) {
            // now_id() in the second row counts the first.
            if (!only(part, r_constant) && !rows.insert()) return false;
            val value;
            if (!eval_constant_expr(part, first ? nullptr : &table, nullptr, value)) return false;
            rows.add(std::move(value));
        } else if (is_literal(part, ")")) {
            // The first ")" ends the names.
            if (!(rows.is_resolved() ? rows.end_row() : rows.resolve(names))) return false;
        }
    }
    return rows.insert();
}

namespace {

// Ignores columns of the query beyond those listed.
bool insert_query(disk::db& database, const node& statement, const node& select, tab& table) {
    disk::name_list names;
    for (const node& part : children(statement))
        if (part.type == r_field_name) names.push_back(fot_name(part));
    dataset found;
    row_batch rows(table);
    if (!eval_select(database, select, found, nullptr) || !rows.resolve(names)) return false;
    if (found.cols() < names.size)
        return util::refuse("%lu columns for %lu fields.\n", found.cols(), names.size);
    for (u64 i = 0; i < names.size && found.rows() > 1; ++i) {
        const auto is_null = [i](const dataset::row& line) { return line.values[i].is_null(); };
        if (!is_null(found.lines[0]) &&
            std::all_of(found.lines.begin() + 1, found.lines.end(), is_null))
            return util::refuse(
                "the field named %.*s takes no NULL: only the first row has a value, as with a "
                "constant or total beside a column; select a, 5 as b from t recompute b = 5 fills "
                "all rows.\n",
                names[i]);
    }
    for (dataset::row& line : found.lines) {
        for (u64 i = 0; i < names.size; ++i) rows.add(std::move(line.values[i]));
        if (!rows.end_row()) return false;
    }
    return rows.insert();
}

}  // namespace

bool eval_insert(sql& engine, const node& statement, dataset&) {
    tab* table = table_of(engine.database, statement);
    if (!table) return false;
    const node* select = child(statement, r_select);
    return select ? insert_query(engine.database, statement, *select, *table)
                  : insert_values(statement, *table, nullptr);
}

// ---- update

namespace {

// New values for the rows of one column.
bool eval_agn_expr(const node& assignment, const row_source& rows, const xstring& column,
                   col& out) {
    col operand;
    if (!eval_expr(*child(assignment, r_expr), rows, operand)) return false;
    if (operand.rows() == 0) return util::refuse("no value for the field named %.*s\n", column);
    const col_op op = operator_of(assignment);
    if (op == col_op::agn) {
        out = std::move(operand);
        return true;
    }
    out.ids = *rows.ids;
    if (!rows.table->is_exists_field(column) || column == disk::row_id_name)
        return util::refuse("not exists field named %.*s\n", column);
    return rows.table->select_from_id(column, *rows.ids, out.values) && col::eval(op, out, operand);
}

}  // namespace

// All new values are known before the first is written.
bool eval_update(sql& engine, const node& statement, dataset&) {
    tab* table = table_of(engine.database, statement);
    if (!table) return false;
    id_list ids;
    if (!select_where(engine.database, *table, *child(statement, r_where), ids, nullptr))
        return false;
    if (ids.size == 0) return true;

    const row_source rows{.table = table, .ids = &ids};
    disk::name_list names;
    adt::vector<col> values;
    for (const node& part : children(statement)) {
        if (part.type != r_agn_expr) continue;
        names.push_back(fot_name(*child(part, r_field_name)));
        values.resize(names.size);
        if (!eval_agn_expr(part, rows, names[names.size - 1], values[names.size - 1])) return false;
    }
    if (!engine.later || !large_change::pays(*table, ids, false))
        return table->update(names, values, ids);
    *engine.later = std::make_unique<large_change>(*table, names, std::move(values), ids);
    return true;
}

// ---- delete

namespace {

bool delete_rows(sql& engine, const node& statement, u64& found) {
    tab* table = table_of(engine.database, statement);
    if (!table) return false;
    id_list ids;
    if (!select_where(engine.database, *table, *child(statement, r_where), ids, nullptr))
        return false;
    found = ids.size;
    if (!engine.later || !large_change::pays(*table, ids, true))
        return found == 0 || table->del(ids) == found;
    *engine.later = std::make_unique<large_change>(*table, ids);
    return true;
}

}  // namespace

// Finding nothing to delete is a failure, but not within atom_exec.
bool eval_delete(sql& engine, const node& statement, dataset&) {
    u64 found;
    const disk_adt::damage_watch damage;
    if (!delete_rows(engine, statement, found)) return false;
    return found || (!damage.met() && util::refuse("no row to delete.\n"));
}

// ---- several as one

// A select is not run.
bool eval_atom_exec(sql& engine, const node& statement, dataset& out) {
    engine.later = nullptr;
    u64 found;
    for (const node& part : children(statement)) {
        if (part.type != r_atom_ddl) continue;
        const node& change = *part.first();
        if (change.type == r_insert && !eval_insert(engine, change, out)) return false;
        if (change.type == r_update && !eval_update(engine, change, out)) return false;
        if (change.type == r_delete && !delete_rows(engine, change, found)) return false;
    }
    return true;
}

}  // namespace vor::db::sql
