// select: rows of one table, expressions over them, and what is joined to the result.

#include <algorithm>

#include "db/sql/end_rows.h"
#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/file_clause.h"
#include "db/sql/literals.h"
#include "db/sql/needed_rows.h"
#include "db/sql/steps.h"
#include "disk_adt/node_store.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::val;
using col = dataset::col;

namespace {

// Row j gets value j of each column, NULL from a shorter one, and the id of the last.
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

// What the whole table's totals are enough for: select max(a) + 1, count(b). False for anything
// else, after a message for what all rows can't change.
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

// The first row of each value of a column, ascending by value, and how many rows have it: its index
// has them side by side. False when it has other rows than the table: a file is damaged.
bool count_each(const tab& table, const xstring& column, id_list& firsts,
                adt::vector<u64>& counts) {
    id_list all, rows;
    if (!table.find_id(column, disk::op_type::one_each, {}, {}, firsts) || !table.all_id(all) ||
        !table.find_few(column, {}, {}, rows) || rows.size != all.size)
        return false;
    if (firsts.size == rows.size) firsts = rows;  // those of a unique column come by their ids
    u64* from = rows.begin();
    for (u64 i = 1; i <= firsts.size; ++i) {
        u64* const to = i < firsts.size ? std::find(from, rows.end(), firsts[i]) : rows.end();
        counts.push_back(to - from);
        from = to;
    }
    return true;
}

// "group count(a) by b" of a whole table, of which all groups are wanted. False for anything else;
// of floats, each NaN would be a value.
bool eval_counts(disk::db& database, const tab& table, const node& select_one, step_list& steps,
                 dataset& out) {
    if (steps.empty() || steps.front().part.type != r_group ||
        end_rows(database, table, select_one).are_enough(steps))
        return false;
    const node& group = steps.front().part;
    const node* call = only(*child(group, r_expr)->first(), r_fn_expr);
    const node* list = call && call->first()->text() == "count" ? child(*call, r_arg_lst) : nullptr;
    const node* counted = list ? only(*list, r_field_name) : nullptr;
    result_columns shown;
    if (!counted || !shown.read(*child(select_one, r_exprs), table, nullptr) ||
        shown.index_of(*counted) == dataset::npos || !shown.follow(group) || shown.names.size != 2)
        return false;
    const result_columns::column& key = shown.columns[0];
    id_list firsts;
    adt::vector<u64> counts;
    adt::vector<val> values;
    if (!key.table || key.type().is_float() || !count_each(table, key.stored, firsts, counts) ||
        !table.select_from_id(key.stored, firsts, values))
        return false;
    out.names.swap(shown.names);
    out.resize(firsts.size, 2);
    for (u64 i = 0; i < firsts.size; ++i) {
        out.row_at(i).id = dataset::no_row;
        out.at(i, 0) = std::move(values[i]);
        out.at(i, 1) = val(counts[i]);
    }
    steps.pop_front();
    return true;
}

// Whether a step needs no column but those that it names, and leaves the others.
bool names_what_it_needs(const step& s) {
    switch (s.part.type) {
        case r_order:
        case r_rename:
        case r_recompute:
        case r_line_inner_expr:
        case r_line_range_expr:
        case r_exists_expr:
        case r_expand_h:
            return true;
        default:
            return false;
    }
}

// Behind a group or project nothing is left but what these name. So of "select *" they need the
// columns that are named up to there. False: all are needed.
bool find_named(const node& exprs, const tab& table, const step_list& steps,
                adt::vector<u64>& out) {
    const auto last = std::find_if_not(steps.begin(), steps.end(), names_what_it_needs);
    if (exprs.first()->type != r_all_expr || last == steps.end()) return false;
    const node& part = last->part;
    if (part.type != r_group && (part.type != r_project || has_literal(part, "except")))
        return false;
    result_columns all;
    all.read(exprs, table, nullptr);
    for (auto next = steps.begin(); next != std::next(last); ++next)
        all.add_named(next->part, all.names.size, out);
    return out.size != 0;
}

// A select in front of its steps.
bool eval_first(disk::db& database, const node& select_one, step_list& steps, dataset& out,
                const row_scope* outer, const id_list* found) {
    out.clear();
    const node& exprs = *child(select_one, r_exprs);
    if (!child(select_one, r_table_name)) return select_exprs(exprs, {.scope = outer}, out);
    const tab* table = table_of(database, select_one);
    if (!table) return false;
    const u64 said = util::lines_said();
    const bool finds_all = !found && !child(*child(select_one, r_where), r_where_cond);
    if (finds_all && eval_totals(exprs, *table, outer, out)) return true;
    if (said != util::lines_said()) return false;
    if (finds_all && !outer && eval_counts(database, *table, select_one, steps, out)) return true;
    id_list ids;
    adt::vector<u64> named;
    if (!find_needed_rows(database, *table, select_one, outer, steps, found, ids)) return false;
    const bool are_some = find_named(exprs, *table, steps, named);
    return select_exprs(exprs, {.table = table, .ids = &ids, .scope = outer}, out,
                        are_some ? &named : nullptr);
}

// Without rows there is nothing to make.
bool store_as_table(disk::db& database, const node& into, const dataset& rows,
                    std::unique_ptr<tab>& made) {
    if (rows.cols() == 0) return util::refuse("a table needs a column.\n");
    if (rows.empty()) return true;
    const xstring name = fot_name(*child(into, r_table_name));
    if (database.is_exists_tab(name)) return util::refuse("table named %.*s exists!\n", name);
    made = new_table(database, name);
    if (!made) return false;
    disk::name_list columns;
    for (const xstring& column : rows.names) columns.push_back(stored_name(column));
    return made->make_of(rows, columns);
}

// The file has the names that an import looks for; the answer keeps its own.
bool eval_export(const node& clause, dataset& set) {
    const file_clause file(clause);
    if (!file.is_named()) return false;
    disk::name_list shown = set.names;
    for (xstring& name : set.names) name = stored_name(name);
    const bool done = file.hex ? set.export_csvs(file.path, file.separator, file.replace, false)
                               : set.export_csv(file.path, file.separator, file.replace, false);
    set.names.swap(shown);
    return done;
}

// Whether a select shows a row for each one that its where finds.
bool shows_each_row(const node& select, const tab& table, const row_scope* outer) {
    const node& select_one = *select.first();
    if (!select.single() || child(select_one, r_dataset_post)) return false;
    for (const node& part : children(*child(select_one, r_exprs))) {
        if (part.type != r_expr) continue;
        if (const node* name = only(*part.first(), r_field_name)) {
            const xstring known = fot_name(*name);
            if (!table.is_exists_field(known) && !find_in(outer, known)) return false;
        } else {
            const node* constant = only(*part.first(), r_constant);
            if (!constant || eval_constant(*constant).is_null()) return false;
        }
    }
    return true;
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

    // What needs no column is there without any row; a condition that found none must not get one
    // from it.
    const bool none_found = rows.table && rows.rows() == 0;
    adt::vector<col> columns;
    columns.reserve_exact(shown.size);
    columns.resize(shown.size);
    for (u64 c = 0; c < shown.size; ++c) {
        if (!eval_expr(*shown[c], rows, columns[c])) return false;
        if (none_found && !calls_function(*shown[c], "count")) columns[c].resize(0);
    }
    assemble(columns, out);
    return true;
}

// A table that it makes joins the database when nothing can fail any more.
bool eval_select(disk::db& database, const node& select, dataset& out, const row_scope* outer,
                 const id_list* found) {
    const disk_adt::damage_watch damage;
    const node& first = select.type == r_select_one ? select : *select.first();
    step_list steps = steps_of(database, select, outer);
    if (!eval_first(database, first, steps, out, outer, found)) return false;
    std::unique_ptr<tab> made;
    for (; !steps.empty(); steps.pop_front()) {  // what a join has read goes with it
        step& next = steps.front();
        const bool done =
            next.part.type == r_into_expr ? store_as_table(database, next.part, out, made)
            : next.part.type == r_export  ? !damage.met() && eval_export(next.part, out)
                                          : next.run(out, next.wanted);
        if (!done) return false;
    }
    return !made || database.insert_tab(std::move(made));
}

bool finds_rows(disk::db& database, const node& select, const row_scope* outer, bool& any) {
    const tab* table = table_in(database, *select.first());
    if (table && shows_each_row(select, *table, outer)) {
        id_list ids;
        first_wanted first{1};
        if (!select_where(database, *table, *child(*select.first(), r_where), ids, outer, &first))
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
