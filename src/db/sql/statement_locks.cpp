#include "db/sql/statement_locks.h"

#include "adt/map.h"
#include "db/disk/tab.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

// False when the part names a table that doesn't exist.
bool find_tables(const disk::db& database, const node& part, table_list& out, xstring& missing) {
    if (part.type == r_into_expr) return true;
    bool complete = true;
    for (const node& inner : children(part)) {
        if (!may_name_tables(inner)) continue;
        if (inner.type != r_table_name) {
            complete &= find_tables(database, inner, out, missing);
            continue;
        }
        const xstring name = fot_name(inner);
        if (!database.is_exists_tab(name)) {
            complete &= part.type == r_create;
            missing = name;
            continue;
        }
        out.insert_or_assign(name) |= changes_table(part);
    }
    return complete;
}

// Always false, since more tables may appear.
bool all_tables(const disk::db& database, table_list& out) {
    disk::name_list names;
    database.tables_name(names);
    for (const xstring& name : names) out.insert_or_assign(name);
    return false;
}

}  // namespace

statement_locks::statement_locks(disk::db& database, const node& statement, access needs,
                                 clock::duration& held)
    : held(held) {
    take(database, statement, needs);
    since = clock::now();
}

statement_locks::shared statement_locks::share(util::fair_lock& lock) const {
    lock.lock_shared(held);
    return {lock, std::adopt_lock};
}

void statement_locks::take(disk::db& database, const node& statement, access needs) {
    if (needs == access::alone) {
        alone = exclusive(sql::tmt);
    } else {
        running = share(sql::tmt);
    }
    if (!database.is_open()) {  // after a restore that failed half-way
        util::refuse("%.*s: the database is not open.\n", database.path());
        return;
    }
    good = needs == access::alone || needs == access::columns;
    if (needs == access::columns) return;
    using_database = share(database.lock);
    if (needs == access::alone) {
        changes = share(database.changing);
        return;
    }

    // Until `joining` is locked, which comes last, tables may appear: then this starts again. None
    // can disappear, so if there are as many as before, they are the same.
    for (u64 locked = ~u64{0};;) {
        table_list tables;
        xstring missing;
        const bool complete = needs == access::all
                                  ? all_tables(database, tables)
                                  : find_tables(database, statement, tables, missing);
        if (!complete && needs == access::make) {
            util::refuse("not exists table named %.*s\n", missing);
            return;
        }
        if (tables.count != locked) lock(database, tables, needs == access::make);
        if (complete || tables.count == locked) break;
        locked = tables.count;
        none_joins = share(database.joining);
    }
}

void statement_locks::lock(const disk::db& database, const table_list& tables, bool makes) {
    none_joins = {};
    changes = {};
    writing = {};
    reading = {};
    reads_behind = false;
    good = true;
    for (auto at = tables.begin(); at; at = tables.next(at)) {
        disk::tab& table = *database.tab_of(at->value.first);
        if (at->value.second) {
            writing.push_back(exclusive(table.lock));
        } else {
            reading.push_back(share(table.lock));
            reads_behind = writing.size;
        }
        good = good && table.can_be_used();
    }
    if (makes || writing.size) changes = share(database.changing);
}

bool statement_locks::keep_tables() {
    none_joins = {};
    changes = {};
    return !reads_behind;
}

}  // namespace vor::db::sql
