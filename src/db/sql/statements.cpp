#include "db/sql/statements.h"

#include "db/sql/evaluators.h"

namespace vor::db::sql {

namespace {

constexpr struct row {
    rule statement;
    access needs;
    bool (*run)(sql& engine, const node& statement, dataset& out);
} rows[] = {
    {r_select, access::tables, eval_select},
    {r_insert, access::change, eval_insert},
    {r_update, access::change, eval_update},
    {r_delete, access::change, eval_delete},
    {r_atom_exec, access::tables, eval_atom_exec},
    {r_create, access::make, eval_create},
    {r_alter, access::alone, eval_alter},
    {r_drop, access::alone, eval_drop},
    {r_truncate, access::change, eval_truncate},
    {r_show_tabs, access::tables, eval_show_tabs},
    {r_fields_of, access::tables, eval_fields_of},
    {r_rows_of, access::tables, eval_rows_of},
    {r_cols_of, access::tables, eval_cols_of},
    {r_import, access::change, eval_import},
    {r_load_csv, access::columns, eval_load_csv},
    {r_save, access::tables, eval_save},
    {r_backup, access::none, eval_backup},
    {r_load, access::none, eval_load},
    {r_exec, access::none, eval_exec},
    {r_restore, access::none, eval_restore},
};

const row* row_of(const node& statement) {
    for (const row& r : rows)
        if (r.statement == statement.type) return &r;
    return nullptr;
}

u64 tables_made(const node& part) {
    u64 made = part.type == r_into_expr;
    for (const node& inner : children(part))
        if (may_name_tables(inner)) made += tables_made(inner);
    return made;
}

}  // namespace

// Only the first part of a select can make a table.
access access_of(const node& statement) {
    if (const u64 made = tables_made(statement)) {
        const bool first = statement.type == r_select && child(*statement.first(), r_into_expr);
        return first && made == 1 ? access::make : access::refused;
    }
    const row* r = row_of(statement);
    return r ? r->needs : access::refused;
}

bool changes_table(const node& part) {
    const row* r = row_of(part);
    return r && r->needs == access::change;
}

bool evaluate(sql& engine, const node& statement, dataset& out) {
    return row_of(statement)->run(engine, statement, out);
}

}  // namespace vor::db::sql
