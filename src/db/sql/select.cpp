// select: rows of one table, expressions over them, and what is joined to the result.

#include <algorithm>

#include "db/sql/distinct_rows.h"
#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/file_clause.h"
#include "db/sql/first_passing.h"
#include "db/sql/join_partners.h"
#include "db/sql/literals.h"
#include "db/sql/top_rows.h"
#include "db/sql/wanted_keys.h"
#include "disk_adt/node_store.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::op_type;
using disk::val;
using disk::val_info;
using col = dataset::col;

namespace {

// column_in for an expression of a select, whose alias doesn't count; null for a row's id, too.
const node* stored_column(const node& expr, const row_source& rows) {
    const node* name = column_in(*expr.first(), rows);
    return name && !(fot_name(*name) == disk::row_id_name) ? name : nullptr;
}

// The names of the table's columns, when the result has nothing but these.
bool are_columns(const node& exprs, const row_source& rows, disk::name_list& names) {
    if (exprs.first()->type == r_all_expr) return rows.table->fields_name(names);
    for (const node& part : children(exprs)) {
        if (part.type != r_expr) continue;
        const node* name = stored_column(part, rows);
        if (!name) return false;
        names.push_back(fot_name(*name));
    }
    return true;
}

// The same, provided that they have their own names there.
bool shows_columns(const node& exprs, const row_source& rows, disk::name_list& names) {
    for (const node& part : children(exprs))
        if (part.type == r_expr && child(part, r_field_name)) return false;
    return are_columns(exprs, rows, names);
}

// Of the columns that have values, those rows stay that an order behind the select shows; ids are
// theirs. False, without a change, where not all of them have a value for each row.
bool keep_shown(const top_rows& top, const adt::vector<u64>& keys, const id_list& all,
                adt::vector<col>& columns, id_list& ids) {
    for (const col& column : columns)
        if (column.rows() && column.rows() != all.size) return false;
    top_rows::columns by;
    for (const u64 key : keys) {
        if (!columns[key].rows()) return false;
        by.push_back(&columns[key].values);
    }
    const adt::vector<u64> shown = top.places(by, all.size);
    for (const u64 r : shown) ids.push_back(all[r]);
    for (col& column : columns) {
        if (!column.rows()) continue;
        col few;
        for (const u64 r : shown) few.add(column.ids[r], std::move(column.values[r]));
        column = std::move(few);
    }
    return true;
}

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

bool select_exprs(const node& exprs, const row_source& rows, const top_rows& top, dataset& out) {
    if (exprs.first()->type == r_all_expr)
        return rows.table ? rows.table->select_all_from_id(*rows.ids, out)
                          : util::refuse("'*' needs a table.\n");
    for (const node& part : children(exprs))
        if (part.type == r_expr) out.names.push_back(name_of_expr(part));

    disk::name_list names;
    if (are_columns(exprs, rows, names)) return rows.table->select_from_id(names, *rows.ids, out);

    // What needs no column is there without any row; a condition that found none must not get one
    // from it.
    const bool none_found = rows.table && rows.rows() == 0;
    adt::vector<col> columns;
    columns.reserve_exact(out.cols());
    columns.resize(out.cols());
    const adt::vector<u64> keys =
        top.leaves_all(rows.rows()) ? adt::vector<u64>() : top.keys_in(out);
    const auto fill = [&](const row_source& from, bool late) {
        u64 c = 0;
        for (const node& part : children(exprs)) {
            if (part.type != r_expr) continue;
            const bool is_key = std::find(keys.begin(), keys.end(), c) != keys.end();
            col& column = columns[c++];
            // Of the table's other columns nobody needs more than the rows that are shown.
            if (late != (keys.size && !is_key && stored_column(part, rows))) continue;
            if (!eval_expr(part, from, column)) return false;
            if (none_found && !calls_function(part, "count")) column.resize(0);
        }
        return true;
    };
    if (!fill(rows, false)) return false;
    if (keys.size) {
        id_list shown;
        const bool few = keep_shown(top, keys, *rows.ids, columns, shown);
        if (!fill({.table = rows.table, .ids = few ? &shown : rows.ids}, true)) return false;
    }
    assemble(columns, out);
    return true;
}

bool has_select(const node& part) {
    if (part.type == r_select) return true;
    for (const node& inner : children(part))
        if (has_select(inner)) return true;
    return false;
}

// A "last 10", "nth 5" or "range 5 8" right behind a select; null when something else stands there.
const node* places_behind(const node& select_one) {
    const node* post = child(select_one, r_dataset_post);
    const node* filter = post ? child(*post, r_filter) : nullptr;
    const node* places = filter ? child(*filter, r_line_range_expr) : nullptr;
    return places && *places->start != 'f' ? places : nullptr;
}

// A select without what joins its result.
class one_select {
public:
    // table: the one that it names, or null. behind: the joins that follow it, or null.
    one_select(disk::db& database, const node& select_one, const tab* table, const row_scope* outer,
               join_partners* behind)
        : database(database),
          select_one(select_one),
          exprs(*child(select_one, r_exprs)),
          where(child(select_one, r_where)),
          table(table),
          outer(outer),
          behind(behind),
          rows{.table = table, .ids = &ids, .scope = outer} {}

    bool eval(dataset& out);

private:
    bool eval_distinct(dataset& out);
    bool eval_totals(dataset& out) const;
    bool eval_rows(dataset& out);
    bool find_rows(const disk::name_list& shown, const top_rows& top);
    bool find_places(const node& range);
    bool find_passing(row_test& test);

    bool has_condition() const { return where && child(*where, r_where_cond); }
    bool find(id_list& out, const first_wanted* first = nullptr) const {
        return select_where(database, table, where, out, outer, first);
    }

    disk::db& database;
    const node& select_one;
    const node& exprs;
    const node* const where;
    const tab* const table;
    const row_scope* const outer;
    join_partners* const behind;

    id_list ids;  // of the rows that it shows
    const row_source rows;
    bool is_filtered = false;  // as the first part behind it asks
};

bool one_select::eval(dataset& out) {
    const u64 said = util::lines_said();
    const bool is_known = table && !has_condition() && (eval_distinct(out) || eval_totals(out));
    if (!is_known && (said != util::lines_said() || !eval_rows(out))) return false;
    for (const node& part : children(select_one)) {
        if (part.type != r_dataset_post || std::exchange(is_filtered, false)) continue;
        if (!eval_dataset_post(database, part, select_one, out)) return false;
    }
    return true;
}

// The rows that the filter "all_each on distinct" leaves, when it is the first thing behind the
// select. False: it isn't, or it has to look at all rows.
bool one_select::eval_distinct(dataset& out) {
    id_list firsts;
    const row_source of_each{.table = table, .ids = &firsts, .scope = outer};
    disk::name_list columns;
    dataset found;
    if (!drops_repeated(select_one) || !are_columns(exprs, of_each, columns) ||
        !find_distinct(*table, columns, firsts) ||
        !select_exprs(exprs, of_each, top_rows(select_one, table), found))
        return false;
    out = std::move(found);
    return is_filtered = true;
}

// What the whole table's totals are enough for: select max(a) + 1, count(b). False for anything
// else, after a message for what all rows can't change.
bool one_select::eval_totals(dataset& out) const {
    if (table->rows() == 0) return false;
    const row_source unread{.table = table, .unread = true, .scope = outer};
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

// Where the result has the table's own columns, what follows can tell which rows stay.
bool one_select::eval_rows(dataset& out) {
    const top_rows top(select_one, table);
    disk::name_list shown;
    const bool may_tell = child(select_one, r_dataset_post) || (behind && behind->may_decide());
    const bool found = table && may_tell && shows_columns(exprs, rows, shown) && shown.size
                           ? find_rows(shown, top)
                           : find(ids);
    return found && select_exprs(exprs, rows, top, out);
}

bool one_select::find_rows(const disk::name_list& shown, const top_rows& top) {
    if (const node* range = places_behind(select_one)) return find_places(*range);
    if (top.is_asked()) {
        const first_wanted first = top.wanted();
        if (!find(ids, &first)) return false;
        top.keep(ids);
        return true;
    }
    if (!child(select_one, r_dataset_post)) {
        row_test* const test = behind->test(*table, shown);
        return test ? find_passing(*test) : find(ids);
    }
    const std::unique_ptr<row_test> test = filter_test(database, select_one, *table, shown);
    return test ? find_passing(*test) : find(ids);
}

// Of a whole table no others are looked for.
bool one_select::find_places(const node& range) {
    is_filtered = true;
    if (!has_condition()) {
        const auto [from, to] = places_of(range, table->rows());
        table->find_range_id(op_type::range, val(from + 1), val(to), ids);
        return true;
    }
    if (!find(ids)) return false;
    const auto [from, to] = places_of(range, ids.size);
    std::copy(ids.begin() + from, ids.begin() + to, ids.begin());
    ids.resize(to - from);
    return true;
}

bool one_select::find_passing(row_test& test) {
    id_list all;
    // A select in the condition should run once, and what is random would find others each time.
    const bool runs_once = has_select(*where) || is_random(*where);
    if (runs_once && !find(all)) return false;
    const auto find_first = [&](u64 most, id_list& out) {
        const first_wanted first{most};
        if (runs_once) out = all;
        return runs_once || find(out, &first);
    };
    return find_first_passing(find_first, test, *table, ids);
}

// The table's column that the result shows under a name. False when there is none, or when not all
// of the result are columns.
bool column_behind(const node& exprs, const row_source& rows, const node& name, xstring& out) {
    disk::name_list columns;
    dataset shown;
    if (exprs.first()->type == r_all_expr) {
        rows.table->fields_name(columns);
        shown.names = columns;
    } else {
        if (!are_columns(exprs, rows, columns)) return false;
        for (const node& part : children(exprs))
            if (part.type == r_expr) shown.names.push_back(name_of_expr(part));
    }
    const u64 column = column_of(shown, name);
    if (column != dataset::npos) out = columns[column];
    return column != dataset::npos;
}

bool eval_first_part(disk::db& database, const node& select_one, dataset& out,
                     const row_scope* outer, join_partners* behind) {
    out.clear();
    const node* from = child(select_one, r_table_name);
    const tab* table = from ? table_of(database, select_one) : nullptr;
    if (from && !table) return false;
    return one_select(database, select_one, table, outer, behind).eval(out);
}

// Whether the result has a row for each one that is found, whatever the rows hold.
bool shows_each_row(const node& exprs, const tab& table, const row_scope* outer) {
    if (exprs.first()->type == r_all_expr) return true;
    for (const node& part : children(exprs)) {
        if (part.type != r_expr) continue;
        const node* name = only(*part.first(), r_field_name);
        const node* constant = only(*part.first(), r_constant);
        if (name ? !find_in(outer, fot_name(*name)) && !table.is_exists_field(fot_name(*name))
                 : !constant || eval_constant(*constant).is_null())
            return false;
    }
    return true;
}

bool eval_expand_v(disk::db& database, const node& join, dataset& out, const row_scope* outer) {
    dataset other;
    if (!eval_select_one(database, *child(join, r_select_one), other, outer)) return false;
    return out.join_v(std::move(other)) || util::refuse("union of rows with different types.\n");
}

// Without an into or without rows there is nothing to make.
bool store_as_table(disk::db& database, const node& select_one, const dataset& rows,
                    std::unique_ptr<tab>& made) {
    const node* into = child(select_one, r_into_expr);
    if (!into) return true;
    if (rows.cols() == 0) return util::refuse("a table needs a column.\n");
    if (rows.empty()) return true;
    const xstring name = fot_name(*child(*into, r_table_name));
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

}  // namespace

bool eval_select_one(disk::db& database, const node& select_one, dataset& out,
                     const row_scope* outer) {
    return eval_first_part(database, select_one, out, outer, nullptr);
}

bool eval_partners(disk::db& database, const node& select_one, const node& key,
                   const wanted_keys& wanted, dataset& out, bool& complete,
                   const row_scope* outer) {
    const node* from = child(select_one, r_table_name);
    const tab* table = from ? database.tab_of(fot_name(*from)) : nullptr;
    id_list ids;
    const row_source rows{.table = table, .ids = &ids, .scope = outer};
    const node& exprs = *child(select_one, r_exprs);
    xstring column;
    complete = !table || child(select_one, r_dataset_post) ||
               !column_behind(exprs, rows, key, column) || !wanted.suit(*table, column);
    if (complete) return eval_select_one(database, select_one, out, outer);

    const node* where = child(select_one, r_where);
    if (where && child(*where, r_where_cond)) {
        value_list having = wanted.all(*table, column);
        if (!select_where(database, table, where, ids, outer, nullptr, &having)) return false;
    } else {
        wanted.find_first(*table, column, ids);
    }
    out.clear();
    return select_exprs(exprs, rows, top_rows(select_one, table), out);
}

// A table that the first select_one makes joins the database when nothing can fail any more.
bool eval_select(disk::db& database, const node& select, dataset& out, const row_scope* outer) {
    std::unique_ptr<tab> made;
    join_partners partners(database, select, outer);
    const disk_adt::damage_watch damage;
    for (const node& part : children(select)) {
        bool done = true;
        switch (part.type) {
            case r_select_one:
                done = eval_first_part(database, part, out, outer, &partners) &&
                       store_as_table(database, part, out, made);
                break;
            case r_expand_h:
                done = partners.join(part, out);
                break;
            case r_expand_v:
                done = eval_expand_v(database, part, out, outer);
                break;
            case r_dataset_post:
                done = eval_dataset_post(database, part, select, out);
                break;
            case r_export:
                done = !damage.met() && eval_export(part, out);
                break;
        }
        if (!done) return false;
    }
    return !made || database.insert_tab(std::move(made));
}

bool finds_rows(disk::db& database, const node& select, const row_scope* outer, bool& any) {
    const node& select_one = *select.first();
    const node* from = child(select_one, r_table_name);
    const tab* table = from ? database.tab_of(fot_name(*from)) : nullptr;
    if (table && select.single() && !child(select_one, r_dataset_post) &&
        shows_each_row(*child(select_one, r_exprs), *table, outer)) {
        id_list ids;
        const first_wanted first{1};
        if (!select_where(database, table, child(select_one, r_where), ids, outer, &first))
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
