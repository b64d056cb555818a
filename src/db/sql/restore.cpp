// restore: the tables of a backup in place of all that the database holds.
//
// They are made in a second database beside it, whose directory then changes places with the
// first one's. Until that moment the database stays as it is, whatever fails.

#include <unistd.h>

#include <cstdio>
#include <mutex>

#include "adt/find.h"
#include "algorithm/str.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/sql/evaluators.h"
#include "db/sql/file_clause.h"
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

}  // namespace

bool eval_restore(sql& engine, const node& statement, dataset&) {
    disk::db& database = engine.database;
    // Two at a time would build in the same directory. A script in a backup may restore another
    // one: that is this thread again, with another database.
    static std::recursive_mutex restoring;
    const std::scoped_lock hold(restoring);

    const unpacked scripts(file_clause(statement).path);
    const xstring beside = database.path() + ".restore";
    if (!scripts.good || !disk::remove_tree(beside)) return false;
    bool done;
    {
        disk::db fresh(beside);
        done = fresh.is_open() && make_tables(fresh, scripts.files);
        if (done) {
            const std::unique_lock alone(sql::tmt);
            done = database.exchange_with(fresh);
        }
    }
    if (database.is_open()) disk::remove_tree(beside);  // else it may be all that is left
    return done;
}

}  // namespace vor::db::sql
