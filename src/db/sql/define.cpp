// Tables and columns: create, alter, drop, truncate, and the statements that describe them.

#include "algorithm/str.h"
#include "db/disk/column_files.h"
#include "db/disk/large_change.h"
#include "db/sql/evaluators.h"
#include "db/sql/literals.h"
#include "disk_adt/journal.h"
#include "util/refuse.h"

namespace vor::db::sql {

using algorithm::str::is_digit;
using disk::val;
using disk::val_info;

namespace {

struct wanted_column {
    xstring name;
    val_info type;
    disk::fd_opt opt;
};

// i8 stands for i08, i for i8, string4 for string04.
val_info type_named(const xstring_view& written) {
    xstring name(written);
    if (name.length == 1) name.append("8");
    const char last = name.data[name.length - 1];
    if (is_digit(last) && !is_digit(name.data[name.length - 2])) {
        name.resize(name.length - 1);
        name.append("0").append(xstring_view(&last, 1));
    }
    for (u8 i = 0; i < disk::column_type_count; ++i)
        if (name == disk::type_name_t[i]) return disk::type_info_t[i];
    return {};
}

wanted_column read_column(const node& field_opt) {
    const node& type = *child(field_opt, r_data_type_opt);
    wanted_column column{
        fot_name(*child(field_opt, r_field_name)), type_named(type.first()->text()), {}};
    bool* flag = &column.opt.allow_repeat;
    for (const node& part : children(type)) {
        if (part.type != r_bool) continue;
        *flag = part.text() == "true";
        flag = &column.opt.allow_inc;
    }
    return column;
}

bool is_free_name(const tab& table, const xstring& column) {
    if (column.length > disk::longest_column_name)
        return util::refuse("the field's name '%.*s' is too long!\n", column);
    return !table.is_exists_field(column) || util::refuse("exists field named %.*s\n", column);
}

bool add_column(tab& table, const node& field_opt) {
    const wanted_column column = read_column(field_opt);
    return is_free_name(table, column.name) &&
           table.add_column(column.name, column.type, column.opt);
}

bool has_column(const tab& table, const xstring& column) {
    if (column != disk::row_id_name && table.is_exists_field(column)) return true;
    return table.can_be_used() && util::refuse("not exists field named %.*s\n", column);
}

bool modify_column(tab& table, const node& field_opt) {
    const wanted_column column = read_column(field_opt);
    return has_column(table, column.name) && table.alter_fd(column.name, column.type, column.opt);
}

bool rename_column(tab& table, const node& from) {
    const xstring name = fot_name(next(from, r_field_name)), old = fot_name(from);
    return has_column(table, old) && is_free_name(table, name) && table.rename_fd(old, name);
}

// An answer of one row.
void answer(dataset& out, const char* name, u64 count) {
    out.names.push_back(name);
    out.resize(1, 1);
    out.row_at(0).id = dataset::no_row;
    out.at(0, 0) = val(count);
}

}  // namespace

tab* table_of(const disk::db& database, const node& statement) {
    const xstring name = fot_name(*child(statement, r_table_name));
    tab* table = database.tab_of(name);
    if (!table) util::refuse("not exists table named %.*s\n", name);
    return table;
}

const tab* table_in(const disk::db& database, const node& select_one) {
    const node* from = child(select_one, r_table_name);
    return from ? database.tab_of(fot_name(*from)) : nullptr;
}

std::unique_ptr<tab> new_table(disk::db& database, const xstring& name) {
    const u64 said = util::lines_said();
    std::unique_ptr<tab> made = database.make_tab(name);
    // Another session may be making a table of that name.
    if (!made && said == util::lines_said())
        util::refuse(disk::usable_table_name(name) ? "exists table named %.*s\n"
                                                   : "a table can't be named '%.*s'.\n",
                     name);
    return made;
}

// The table joins the database when it is complete; until then its destructor removes its files.
bool eval_create(sql& engine, const node& statement, dataset&) {
    const xstring name = fot_name(*child(statement, r_table_name));
    if (name.length > disk::longest_table_name)
        return util::refuse("the table's named '%.*s' is too long!\n", name);
    if (engine.database.is_exists_tab(name)) return util::refuse("exists table named %.*s\n", name);
    std::unique_ptr<tab> table = new_table(engine.database, name);
    if (!table) return false;
    for (const node& part : children(statement))
        if (part.type == r_field_opt && !add_column(*table, part)) return false;
    return engine.database.insert_tab(std::move(table));
}

bool eval_alter(sql& engine, const node& statement, dataset&) {
    tab* table = table_of(engine.database, statement);
    if (!table) return false;
    if (const node* column = child(statement, r_field_opt))
        return has_literal(statement, "add") ? add_column(*table, *column)
                                             : modify_column(*table, *column);
    const node& column = *child(statement, r_field_name);
    return has_literal(statement, "rename") ? rename_column(*table, column)
                                            : table->drop_fd(fot_name(column));
}

bool eval_drop(sql& engine, const node& statement, dataset&) {
    const tab* table = table_of(engine.database, statement);
    return table && engine.database.drop_tab(xstring(table->name()));
}

bool eval_truncate(sql& engine, const node& statement, dataset&) {
    tab* table = table_of(engine.database, statement);
    if (!table) return false;
    // Second try: the change that the first one left there has failed.
    if (!engine.later)
        return engine.database.journal().is_usable() &&
               util::refuse("the table could not be emptied.\n");
    *engine.later = std::make_unique<disk::large_change>(*table);
    return true;
}

bool eval_show_tabs(sql& engine, const node&, dataset& out) {
    disk::name_list names;
    engine.database.tables_name(names);
    out.names.push_back("tables");
    out.resize(names.size, 1);
    for (u64 i = 0; i < names.size; ++i) {
        out.row_at(i).id = dataset::no_row;
        out.at(i, 0) = val::fs_from_str(names[i]);
    }
    return true;
}

bool eval_fields_of(sql& engine, const node& statement, dataset& out) {
    const tab* table = table_of(engine.database, statement);
    return table && table->fields_info(out);
}

bool eval_rows_of(sql& engine, const node& statement, dataset& out) {
    const tab* table = table_of(engine.database, statement);
    if (table) answer(out, "rows", table->rows());
    return table;
}

bool eval_cols_of(sql& engine, const node& statement, dataset& out) {
    const tab* table = table_of(engine.database, statement);
    if (table) answer(out, "columns", table->cols());
    return table;
}

}  // namespace vor::db::sql
