#include "db/sql/statement_locks.h"

#include "adt/map.h"
#include "db/disk/tab.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"

namespace vor::db::sql {

namespace {

using table_list = adt::map<xstring, bool>;  // name -> whether the statement changes it

// False when the part names a table that doesn't exist. Expressions name none, and a large insert
// has many.
bool find_tables(const disk::db& database, const node& part, table_list& out) {
    if (part.type == r_constant_expr || part.type == r_expr || part.type == r_igs) return true;
    if (part.type == r_into_expr) return true;
    bool complete = true;
    for (const node& inner : children(part)) {
        if (inner.type != r_table_name) {
            complete &= find_tables(database, inner, out);
            continue;
        }
        const xstring name = fot_name(inner);
        if (!database.is_exists_tab(name)) {
            complete &= part.type == r_create;
            continue;
        }
        out.insert_or_assign(name) |= part.type == r_insert || part.type == r_update ||
                                      part.type == r_delete || part.type == r_import;
    }
    return complete;
}

}  // namespace

statement_locks::statement_locks(disk::db& database, const node& statement, access needs) {
    if (needs == access::none) return;
    if (needs == access::alone) {
        alone = exclusive(sql::tmt);
        using_database = shared(database.lock);
        return;
    }
    running = shared(sql::tmt);
    if (needs == access::columns) return;
    using_database = shared(database.lock);

    table_list tables;
    if (needs == access::all) {
        no_others_making = exclusive(database.making);
        disk::name_list names;
        database.tables_name(names);
        for (const xstring& name : names) tables.insert_or_assign(name);
    } else if (!find_tables(database, statement, tables)) {
        no_others_making = exclusive(database.making);
        find_tables(database, statement, tables);
    } else if (needs == access::make) {
        making = shared(database.making);
    }
    for (auto at = tables.begin(); at; at = tables.next(at)) {
        util::fair_lock& lock = database.tab_of(at->value.first)->lock;
        if (at->value.second) {
            changing.push_back(exclusive(lock));
        } else {
            reading.push_back(shared(lock));
        }
    }
}

void statement_locks::leave_tables() {
    changing = {};
    reading = {};
    no_others_making = {};
    making = {};
    using_database = {};
}

}  // namespace vor::db::sql
