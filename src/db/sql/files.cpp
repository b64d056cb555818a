// Data between tables and files, and scripts: import, load, save, backup, exec.

#include "db/sql/file_clause.h"
#include "db/sql/literals.h"
#include "db/sql/sql.h"
#include "util/read_file.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

constexpr u64 longest_name = 256;

xstring table_name(const node& statement) {
    return fot_name(*child(statement, r_table_name));
}

}  // namespace

bool sql::eval_import(const node& statement) {
    const file_clause file(statement);
    if (file.path.length == 0) return false;
    return database.import_tab_from_csv(table_name(statement), file.path, file.separator, file.hex);
}

bool sql::eval_load_csv(const node& statement) {
    const file_clause file(statement);
    if (file.path.length == 0) return false;
    return database.load_tab_from_csv(table_name(statement), file.path, file.separator, file.hex,
                                      file.big);
}

bool sql::eval_save(const node& statement) {
    const file_clause file(statement);
    return database.save_tab(table_name(statement), file.path, file.replace);
}

bool sql::eval_backup(const node& statement) {
    const file_clause file(statement);
    return database.backup(file.path, file.replace);
}

// The script says itself which tables it makes and fills.
bool sql::eval_load(const node& statement) {
    const xstring name = table_name(statement);
    if (name.length > longest_name)
        return util::refuse("the table's named '%.*s' is too long!\n", name);
    return exec_from_path(file_clause(statement).path);
}

bool sql::eval_exec(const node& statement) {
    return exec_from_path(file_clause(statement).path);
}

bool sql::exec_from_path(const xstring& path) {
    xstring script;
    return util::read_file(path, script) && exec_from_str(script);
}

}  // namespace vor::db::sql
