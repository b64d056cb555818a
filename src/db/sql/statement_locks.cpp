#include "db/sql/statement_locks.h"

#include "adt/map.h"
#include "db/disk/tab.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"

namespace vor::db::sql {

namespace {

// Calls found for each table's name. Expressions have none, and a large insert has many.
template <class Found>
void each_table(const node& part, Found found) {
    if (part.type == r_table_name) found(part);
    if (part.type == r_constant_expr || part.type == r_expr || part.type == r_igs) return;
    for (const node& inner : children(part)) each_table(inner, found);
}

}  // namespace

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
    each_table(statement, [&](const node& name) {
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
