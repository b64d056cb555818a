// restore: the tables of a backup in place of all that the database holds. load: the tables of a
// script beside what it holds.
//
// They are made in a second database beside it. Then a restore lets the two directories change
// places, and a load moves the tables over. Until that moment the database stays as it is, whatever
// fails.

#include <unistd.h>

#include <cstdio>
#include <mutex>

#include "adt/find.h"
#include "algorithm/str.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/sql/evaluators.h"
#include "db/sql/file_clause.h"
#include "db/sql/literals.h"
#include "pk/gzip.h"
#include "pk/tar.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

// The scripts in a backup, as files of the working directory for as long as this lives.
class unpacked {
public:
    explicit unpacked(const xstring& backup) {
        pk::gz_h header;
        if (!pk::gzip_uk_file(backup, header)) return;
        good = pk::tar_uk(header.name, files);
        ::unlink(header.name.data);
        if (!good) files.size = 0;  // none of them is ours
    }
    ~unpacked() {
        for (const pk::tar_v1::fi& file : files) ::unlink(file.name.data);
    }
    unpacked(const unpacked&) = delete;
    unpacked& operator=(const unpacked&) = delete;

    bool good = false;
    adt::vector<pk::tar_v1::fi> files;
};

// A script's file is called after its table: the name in hexadecimal, "_" and more.
bool read_table_name(const xstring& file, xstring& table) {
    const char* end =
        file.length ? static_cast<const char*>(std::memchr(file.data, '_', file.length)) : nullptr;
    if (!end) {
        std::puts("tar file not include valid table files.");
        return false;
    }
    const xstring_view digits(file.data, u64(end - file.data));
    table.resize(digits.length / 2);
    if (algorithm::str::hex_to_raw(table.data, digits)) return true;
    std::puts("tar file not include valid table's name.");
    return false;
}

// Nothing has to survive a kill here, so one unit holds all that a script does.
bool run_script(disk::db& database, const xstring& file) {
    disk::commit_unit unit(database);
    sql engine(database, sql::after_failure::stop);
    return engine.exec_from_path(file) && unit.commit();
}

bool make_tables(disk::db& database, const adt::vector<pk::tar_v1::fi>& files) {
    for (const pk::tar_v1::fi& file : files) {
        xstring table;
        if (!read_table_name(file.name, table)) return false;
        if (!run_script(database, file.name))
            return util::refuse("exec create from table '%.*s' failed.\n", table);
    }
    return true;
}

// The database beside this one, which make fills and take puts to use, alone.
template <class Make, class Take>
bool make_beside(disk::db& database, Make make, Take take) {
    // Two at a time would build in the same directory. A script may load or restore another one:
    // that is this thread again, with another database.
    static std::recursive_mutex making;
    const std::scoped_lock hold(making);

    const xstring beside = database.path() + ".restore";
    if (!disk::remove_tree(beside)) return false;
    bool done;
    {
        disk::db fresh(beside);
        done = fresh.is_open() && make(fresh);
        if (done) {
            const std::unique_lock alone(sql::tmt);
            done = take(fresh);
        }
    }
    if (database.is_open()) disk::remove_tree(beside);  // else it may be all that is left
    return done;
}

}  // namespace

bool eval_restore(sql& engine, const node& statement, dataset&) {
    disk::db& database = engine.database;
    const xstring backup = file_clause(statement).path;
    const auto make = [&](disk::db& fresh) {
        const unpacked scripts(backup);
        return scripts.good && make_tables(fresh, scripts.files);
    };
    return make_beside(database, make,
                       [&](disk::db& fresh) { return database.exchange_with(fresh); });
}

// The script says itself which tables it makes; it sees no others.
bool eval_load(sql& engine, const node& statement, dataset&) {
    constexpr u64 longest_name = 256;
    disk::db& database = engine.database;
    const xstring name = fot_name(*child(statement, r_table_name));
    if (name.length > longest_name)
        return util::refuse("the table's named '%.*s' is too long!\n", name);
    const xstring script = file_clause(statement).path;
    return make_beside(
        database, [&](disk::db& fresh) { return run_script(fresh, script); },
        [&](disk::db& fresh) { return database.take_tables(fresh); });
}

}  // namespace vor::db::sql
