#include "db/sql/statement_locks.h"

#include "adt/map.h"
#include "db/disk/tab.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"

namespace vor::db::sql {

namespace {

constexpr struct {
    rule statement;
    access needs;
} accesses[] = {
    {r_select, access::read},      {r_insert, access::change},    {r_delete, access::change},
    {r_update, access::change},    {r_atom_exec, access::alone},  {r_rows_of, access::read},
    {r_cols_of, access::read},     {r_fields_of, access::read},   {r_show_tabs, access::read},
    {r_create, access::catalogue}, {r_alter, access::alone},      {r_drop, access::alone},
    {r_truncate, access::alone},   {r_save, access::read},        {r_import, access::change},
    {r_load_csv, access::alone},   {r_backup, access::catalogue}, {r_load, access::none},
    {r_exec, access::none},        {r_restore, access::none},
};

// Calls found for each node of a type. Expressions name no table, and a large insert has many.
template <class Found>
void each(const node& part, rule type, Found found) {
    if (part.type == type) found(part);
    if (part.type == r_constant_expr || part.type == r_expr || part.type == r_igs) return;
    for (const node& inner : children(part)) each(inner, type, found);
}

}  // namespace

access access_of(const node& statement) {
    u64 tables_made = 0;
    each(statement, r_into_expr, [&](const node&) { ++tables_made; });
    if (tables_made) {
        const bool first = statement.type == r_select && child(*statement.first(), r_into_expr);
        return first && tables_made == 1 ? access::catalogue : access::refused;
    }
    for (const auto& row : accesses)
        if (row.statement == statement.type) return row.needs;
    return access::refused;
}

statement_locks::statement_locks(disk::db& database, const node& statement, access needs) {
    if (needs == access::none) return;
    if (needs == access::alone) {
        alone = exclusive(sql::tmt);
    } else {
        running = shared(sql::tmt);
    }
    if (needs == access::catalogue) {
        changing_database = exclusive(database.lock);
        return;
    }
    using_database = shared(database.lock);
    if (needs == access::alone) return;

    adt::map<xstring, disk::tab*> named;
    const disk::tab* changed = nullptr;
    each(statement, r_table_name, [&](const node& name) {
        disk::tab* table = database.tab_of(fot_name(name));
        if (!table) return;
        if (named.count == 0 && needs == access::change) changed = table;
        named.insert(table->name(), table);
    });
    for (auto at = named.begin(); at; at = named.next(at)) {
        disk::tab* table = at->value.second;
        if (table == changed) {
            changing = exclusive(table->lock);
        } else {
            reading.push_back(shared(table->lock));
        }
    }
}

}  // namespace vor::db::sql
