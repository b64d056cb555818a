// restore: replaces all tables of the database by those of a backup. load: adds those of a script.
//
// The new tables are made in a second database, inside the directory of this one, and then put in
// place. Until then the database stays as it is, whatever fails.

#include <functional>
#include <mutex>

#include "algorithm/str.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/sql/evaluators.h"
#include "db/sql/file_clause.h"
#include "db/sql/literals.h"
#include "disk_adt/journal.h"
#include "pk/gzip.h"
#include "pk/tar.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

// The name of a script begins with that of its table in hexadecimal, followed by "_".
bool read_table_name(const xstring& script, xstring& table) {
    const i64 end = algorithm::str::find_first(script, "_");
    if (end < 0) return util::refuse("tar file not include valid table files.\n");
    const xstring_view digits(script.data, u64(end));
    table.resize(digits.length / 2);
    return algorithm::str::hex_to_raw(table.data, digits) ||
           util::refuse("tar file not include valid table's name.\n");
}

// Nothing here has to survive a killed process, so one commit unit covers the whole script.
template <class Run>
bool run_script(disk::db& database, Run run) {
    disk::commit_unit unit(database);
    sql engine(database, sql::after_failure::stop);
    return run(engine) && unit.commit();
}

// The backup is unpacked into an unnamed file on the database's disk.
bool make_tables(disk::db& database, const xstring& backup) {
    util::new_file archive;
    if (!archive.open_unnamed(database.path())) return util::report_errno(database.path());
    if (!pk::gzip_uk_file(backup, archive))
        return archive.is_whole() ? false : util::report_errno(database.path());
    adt::vector<pk::tar_v1::fi> scripts;
    if (!pk::tar_uk(archive.content(), scripts)) return util::refuse("load info from tar failed\n");
    for (const pk::tar_v1::fi& script : scripts) {
        xstring table;
        if (!read_table_name(script.name, table)) return false;
        if (!run_script(database,
                        [&](sql& engine) { return engine.exec_from_str(script.content); }))
            return util::refuse("exec create from table '%.*s' failed.\n", table);
    }
    return true;
}

using work_on = std::function<bool(disk::db& fresh)>;

// Makes a second database: `make` fills it, `take` puts it to use while no other statement runs.
bool make_beside(disk::db& database, const work_on& make, const work_on& take) {
    if (!database.journal().is_usable()) return false;
    // Two at a time would build in the same directory. Recursive, as a script may itself load or
    // restore: then this thread comes here again, with another database.
    static std::recursive_mutex making;
    const std::scoped_lock hold(making);

    const xstring beside = database.workshop();
    if (!disk::remove_tree(beside)) return util::report_errno(beside);
    bool done;
    {
        disk::db fresh(beside);
        fresh.sync_later();
        done = fresh.is_open() && make(fresh) && fresh.sync();
        if (done) {
            const std::unique_lock alone(sql::tmt);
            const u64 said = util::lines_said();
            done = take(fresh);
            if (!done && said == util::lines_said())
                util::refuse("the new tables can't be put in place.\n");
        }
    }
    disk::remove_tree(beside);
    return done;
}

}  // namespace

bool eval_restore(sql& engine, const node& statement, dataset&) {
    disk::db& database = engine.database;
    const xstring backup = file_clause(statement).path;
    return make_beside(
        database, [&](disk::db& fresh) { return make_tables(fresh, backup); },
        [&](disk::db& fresh) { return database.exchange_with(fresh); });
}

// The script itself says which tables it makes: all of them are added, or none. If it does anything
// else, it is meant for the existing tables: it then runs on these, from its beginning.
bool eval_load(sql& engine, const node& statement, dataset&) {
    constexpr u64 longest_name = 256;
    disk::db& database = engine.database;
    const xstring name = fot_name(*child(statement, r_table_name));
    if (name.length > longest_name)
        return util::refuse("the table's named '%.*s' is too long!\n", name);
    const xstring script = file_clause(statement).path;
    bool only_makes_tables = true;
    const auto make = [&](sql& beside) {
        beside.only_makes_tables = true;
        const bool done = beside.exec_from_path(script);
        only_makes_tables = beside.only_makes_tables;
        return done;
    };
    const bool made = make_beside(
        database, [&](disk::db& fresh) { return run_script(fresh, make); },
        [&](disk::db& fresh) { return database.take_tables(fresh); });
    return only_makes_tables ? made : engine.exec_from_path(script);
}

}  // namespace vor::db::sql
