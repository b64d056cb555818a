// Data between tables and files, and scripts: import, load, save, backup, exec.

#include <optional>

#include "db/sql/evaluators.h"
#include "db/sql/file_clause.h"
#include "db/sql/statement_locks.h"

namespace vor::db::sql {

bool eval_import(sql& engine, const node& statement, dataset&) {
    const file_clause file(statement);
    tab* const table = file.is_named() ? table_of(engine.database, statement) : nullptr;
    return table && table->import_csv(file.path, file.separator, file.hex);
}

bool eval_load_csv(sql& engine, const node& statement, dataset&) {
    const file_clause file(statement);
    tab* const table = file.is_named() ? table_of(engine.database, statement) : nullptr;
    return table && table->load_columns(file.path, file.separator, file.hex, file.big);
}

bool eval_save(sql& engine, const node& statement, dataset&) {
    const file_clause file(statement);
    const tab* const table = file.is_named() ? table_of(engine.database, statement) : nullptr;
    return table && table->save_as_sql(file.path, table->name(), file.replace);
}

bool eval_backup(sql& engine, const node& statement, dataset&) {
    const file_clause file(statement);
    if (!file.is_named()) return false;
    std::optional<statement_locks> reading;
    reading.emplace(engine.database, statement, access::all, engine.held_locks);
    return *reading && !sql::ending &&
           engine.database.backup(file.path, file.replace, [&] { reading.reset(); });
}

bool eval_exec(sql& engine, const node& statement, dataset&) {
    const file_clause file(statement);
    return file.is_named() && engine.exec_from_path(file.path);
}

}  // namespace vor::db::sql
