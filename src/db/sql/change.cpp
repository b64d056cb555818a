// insert, update, delete, and atom_exec, which runs several of them as one.

#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"

namespace vor::db::sql {

using disk::col_op;
using disk::val;
using col = dataset::col;

// How to take one statement back.
struct iud {
    enum class kind : u8 { inserted, deleted, updated };

    kind done;
    tab* table = nullptr;
    u64 count = 0;   // rows inserted
    dataset rows{};  // the deleted rows, or what the updated columns held

    void undo() const {
        if (done == kind::inserted) table->undo_insert(count);
        if (done == kind::deleted) table->undo_del(rows);
        if (done == kind::updated) table->undo_update(rows);
    }
};

// ---- insert

bool sql::eval_insert(const node& statement, iud* undo) {
    tab* table = table_of(statement);
    if (!table) return false;
    const u64 before = table->rows();
    const node* select = child(statement, r_select);
    const bool done =
        select ? insert_query(statement, *select, *table) : insert_values(statement, *table);
    const u64 inserted = table->rows() - before;
    if (!done && inserted) table->undo_insert(inserted);
    if (undo) *undo = {iud::kind::inserted, table, inserted};
    return done;
}

namespace {

// Rows on their way into a table, which takes many at once faster than one by one.
class row_batch {
public:
    explicit row_batch(tab& table) : table(table) {}

    bool resolve(const disk::name_list& names) { return table.resolve(names, target); }
    bool is_resolved() const { return target.size != 0; }

    void add(val value) { values.push_back(std::move(value)); }

    // False: the row has another number of values than there are columns, or rows were refused.
    bool end_row() {
        if (values.size - whole != target.size) return false;
        whole = values.size;
        return whole < most * target.size || insert();
    }

    // Everything but the row that has begun.
    bool insert() {
        if (whole == 0) return true;
        adt::vector<val> begun;
        for (u64 i = whole; i < values.size; ++i) begun.push_back(std::move(values[i]));
        values.size = whole;
        const u64 rows = whole / target.size;
        const bool done = table.insert_rows(target, values) == rows;
        values.size = whole = 0;
        for (val& v : begun) add(std::move(v));
        return done;
    }

private:
    static constexpr u64 most = 256;

    tab& table;
    tab::row_target target;
    adt::vector<val> values;
    u64 whole = 0;  // how many of them belong to rows that have ended
};

}  // namespace

bool sql::insert_values(const node& statement, tab& table) {
    disk::name_list names;
    row_batch rows(table);
    for (const node& part : children(statement)) {
        if (part.type == r_field_name) {
            names.push_back(fot_name(part));
        } else if (part.type == r_constant_expr) {
            // now_id() in the second row counts the first.
            if (!only(part, r_constant) && !rows.insert()) return false;
            val value = eval_constant_expr(part, &table, nullptr);
            if (value.is_null()) return false;
            rows.add(std::move(value));
        } else if (is_literal(part, ")")) {
            // The first one ends the names.
            if (!(rows.is_resolved() ? rows.end_row() : rows.resolve(names))) return false;
        }
    }
    return rows.insert();
}

// Columns that the query has beyond those listed are left out.
bool sql::insert_query(const node& statement, const node& select, tab& table) {
    disk::name_list names;
    for (const node& part : children(statement))
        if (part.type == r_field_name) names.push_back(fot_name(part));
    dataset found;
    row_batch rows(table);
    if (!eval_select(select, found, nullptr) || found.cols() < names.size) return false;
    if (!rows.resolve(names)) return false;
    for (dataset::row& line : found.lines) {
        for (u64 i = 0; i < names.size; ++i) rows.add(std::move(line.values[i]));
        if (!rows.end_row()) return false;
    }
    return rows.insert();
}

// ---- update

namespace {

// New values for the rows of one column.
bool eval_agn_expr(const node& assignment, const row_source& rows, const xstring& column,
                   col& out) {
    col operand;
    if (!eval_expr(*child(assignment, r_expr), rows, operand) || operand.rows() == 0) return false;
    const col_op op = operator_of(assignment);
    if (op == col_op::agn) {
        out = std::move(operand);
        return true;
    }
    out.ids = *rows.ids;
    return rows.table->select_from_id(column, *rows.ids, out.values) && col::eval(op, out, operand);
}

}  // namespace

// All new values are known before the first is written.
bool sql::eval_update(const node& statement, iud* undo) {
    tab* table = table_of(statement);
    if (!table) return false;
    if (undo) *undo = {iud::kind::updated, table};
    id_list ids;
    if (!select_where(table, child(statement, r_where), ids, nullptr)) return false;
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
    return undo ? table->update_for_trans(names, values, ids, undo->rows)
                : table->update(names, values, ids);
}

// ---- delete

// Finding nothing to delete is a failure, but not within atom_exec.
bool sql::eval_delete(const node& statement, iud* undo) {
    tab* table = table_of(statement);
    if (!table) return false;
    if (undo) *undo = {iud::kind::deleted, table};
    id_list ids;
    if (!select_where(table, child(statement, r_where), ids, nullptr)) return false;
    if (ids.size == 0) return undo != nullptr;
    if (undo && !table->select_all_from_id(ids, undo->rows)) return false;
    return table->del(ids) == ids.size;
}

// ---- several as one

bool sql::eval_atom_exec(const node& statement) {
    adt::vector<iud> finished;
    for (const node& part : children(statement)) {
        if (part.type != r_atom_ddl) continue;
        const node& change = *part.first();
        iud undo{};
        bool done = true;
        if (change.type == r_insert) done = eval_insert(change, &undo);
        if (change.type == r_update) done = eval_update(change, &undo);
        if (change.type == r_delete) done = eval_delete(change, &undo);
        if (!done) {
            while (finished.size) finished[--finished.size].undo();
            return false;
        }
        if (undo.table) finished.push_back(std::move(undo));  // a select is not run
    }
    return true;
}

}  // namespace vor::db::sql
