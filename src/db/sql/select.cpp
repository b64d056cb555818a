// select: rows of one table and expressions over them, then the steps after it.

#include <algorithm>

#include "db/sql/end_rows.h"
#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/needed_rows.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::val;
using col = dataset::col;

namespace {

// Row r gets value r of each column, NULL from a shorter one, and its id from the last column.
void assemble(adt::vector<col>& columns, dataset& out) {
    u64 rows = 0;
    for (const col& column : columns) rows = column.rows() > rows ? column.rows() : rows;
    out.resize(rows, columns.size);
    const col& last = columns[columns.size - 1];
    for (u64 r = 0; r < rows; ++r) {
        dataset::row& line = out.row_at(r);
        line.id = r < last.rows() ? last.ids[r] : 0;
        for (u64 c = 0; c < columns.size; ++c)
            line.values[c] = r < columns[c].rows() ? std::move(columns[c].values[r]) : val();
    }
}

// Handles selects that need only totals of the whole table: select max(a) + 1, count(b). False for
// any other and, after a message, for one that is refused whatever the rows hold.
bool eval_totals(const node& exprs, const tab& table, const row_scope* outer, dataset& out) {
    if (table.rows() == 0) return false;
    const row_source unread{.table = &table, .unread = true, .scope = outer};
    disk::name_list names;
    adt::vector<col> totals;
    for (const node& part : children(exprs)) {
        if (part.type != r_expr) continue;
        names.push_back(name_of_expr(part));
        totals.resize(names.size);
        if (!eval_expr(part, unread, totals[names.size - 1])) return false;
    }
    if (totals.size == 0) return false;
    out.names.swap(names);
    assemble(totals, out);
    return true;
}

// A group or project leaves only the columns that it names. So of "select *" only those named up to
// there are needed. False: all are needed.
bool find_named(const node& exprs, const tab& table, const step_list& steps,
                adt::vector<u64>& out) {
    const auto needs_others = [](const step_ptr& s) {
        const effect does = s->does();
        return s->leaves_named() || does == effect::distinct || does == effect::other;
    };
    const auto last = std::find_if(steps.begin(), steps.end(), needs_others);
    if (exprs.first()->type != r_all_expr || last == steps.end() || !(*last)->leaves_named())
        return false;
    result_columns all;
    all.read(exprs, table, nullptr);
    for (auto next = steps.begin(); next != std::next(last); ++next)
        all.add_named((*next)->part, all.names.size, out);
    return out.size != 0;
}

// Runs the first step on a whole table, if an index has its result.
bool run_first_by_index(const tab& table, const node& exprs, step_list& steps, dataset& out) {
    if (steps.empty() || leave_few(steps, table, exprs) ||
        !steps.front()->run_by_index(table, exprs, out))
        return false;
    steps.pop_front();
    return true;
}

// Evaluates a select without its steps, or with the first of them.
bool eval_first(disk::db& database, const node& select_one, step_list& steps, dataset& out,
                const row_scope* outer, const id_list* found) {
    out.clear();
    const node& exprs = *child(select_one, r_exprs);
    if (!child(select_one, r_table_name)) return select_exprs(exprs, {.scope = outer}, out);
    const tab* table = table_of(database, select_one);
    if (!table) return false;
    const u64 said = util::lines_said();
    const bool is_whole = !found && !child(*child(select_one, r_where), r_where_cond);
    if (is_whole && eval_totals(exprs, *table, outer, out)) return true;
    id_list ids;
    const bool has_ids =
        !found && !outer && end_rows(database, *table, select_one).find(steps, ids);
    if (said != util::lines_said()) return false;
    if (!has_ids) {
        if (is_whole && !outer && run_first_by_index(*table, exprs, steps, out)) return true;
        if (!find_needed_rows(database, *table, select_one, outer, steps, found, ids)) return false;
    }
    adt::vector<u64> named;
    const bool are_some = find_named(exprs, *table, steps, named);
    return select_exprs(exprs, {.table = table, .ids = &ids, .scope = outer}, out,
                        are_some ? &named : nullptr);
}

}  // namespace

bool select_exprs(const node& exprs, const row_source& rows, dataset& out,
                  const adt::vector<u64>* some) {
    auto is_shown = [some, column = u64{0}]() mutable {
        const u64 c = column++;
        return !some || std::find(some->begin(), some->end(), c) != some->end();
    };
    adt::vector<const node*> shown;
    disk::name_list stored;
    if (exprs.first()->type == r_all_expr) {
        if (!rows.table) return util::refuse("'*' needs a table.\n");
        if (!some) return rows.table->select_all_from_id(*rows.ids, out);
        disk::name_list all;
        rows.table->fields_name(all);
        for (const xstring& name : all)
            if (is_shown()) stored.push_back(name);
        out.names = stored;
    }
    for (const node& part : children(exprs)) {
        if (part.type != r_expr || !is_shown()) continue;
        shown.push_back(&part);
        out.names.push_back(name_of_expr(part));
        if (const node* name = stored_column(part, rows)) stored.push_back(fot_name(*name));
    }
    if (stored.size == out.cols()) return rows.table->select_from_id(stored, *rows.ids, out);

    // An expression without columns has a value even without rows. When a condition found none,
    // only a count makes a result row.
    bool is_empty = rows.table && rows.rows() == 0;
    adt::vector<col> columns;
    columns.reserve_exact(shown.size);
    columns.resize(shown.size);
    for (u64 c = 0; c < shown.size; ++c) {
        if (!eval_expr(*shown[c], rows, columns[c])) return false;
        if (is_empty && columns[c].rows()) is_empty = !calls_function(*shown[c], "count");
    }
    if (is_empty) return out.resize(0, shown.size), true;
    assemble(columns, out);
    return true;
}

// A table that it makes is added to the database when nothing can fail any more.
bool eval_select(disk::db& database, const node& select, dataset& out, const row_scope* outer,
                 const id_list* found) {
    const node& first = select.type == r_select_one ? select : *select.first();
    step_list steps = steps_of(database, select, outer);
    if (!eval_first(database, first, steps, out, outer, found)) return false;
    std::unique_ptr<tab> made;
    for (; !steps.empty(); steps.pop_front()) {  // this also frees what a join has read
        step& next = *steps.front();
        if (!next.run(out, next.wanted)) return false;
        if (std::unique_ptr<tab> table = next.take_table()) made = std::move(table);
    }
    return !made || database.insert_tab(std::move(made));
}

bool shows_each_row(const node& select, const tab& table, const row_scope* outer) {
    if (!is_plain(select)) return false;
    for (const node& part : children(*child(*select.first(), r_exprs))) {
        if (part.type != r_expr) continue;
        if (const node* name = only(*part.first(), r_field_name)) {
            const xstring column = fot_name(*name);
            if (!table.is_exists_field(column) && !find_in(outer, column)) return false;
        } else {
            const node* constant = only(*part.first(), r_constant);
            if (!constant || eval_constant(*constant).is_null()) return false;
        }
    }
    return true;
}

bool finds_rows(disk::db& database, const node& select, const row_scope* outer, bool& any) {
    const tab* table = table_in(database, *select.first());
    if (table && shows_each_row(select, *table, outer)) {
        id_list ids;
        if (!select_where(database, *table, *child(*select.first(), r_where), ids, outer, nullptr,
                          {.count = 1}))
            return false;
        any = ids.size != 0;
        return true;
    }
    dataset found;
    if (!eval_select(database, select, found, outer)) return false;
    any = !found.empty();
    return true;
}

bool eval_select(sql& engine, const node& select, dataset& out) {
    return eval_select(engine.database, select, out, nullptr);
}

}  // namespace vor::db::sql
