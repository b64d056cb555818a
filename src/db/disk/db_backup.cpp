// A backup is one file: a script for each table (tab::save_as_sql), packed into an archive
// (pk/tar.h) and compressed (pk/gzip.h). On the way there all of it stands in the working
// directory, under names that carry a time stamp. Only the finished file takes the name that was
// asked for.

#include <unistd.h>

#include <cstdio>

#include "algorithm/str.h"
#include "db/date.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "pk/gzip.h"
#include "pk/tar.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

constexpr u64 longest_file_name = 255;

void remove_all(const adt::vector<xstring>& files) {
    for (const xstring& file : files) ::unlink(file.data);
}

// Two digits for each byte of the table's name, then the stamp. A name that gets too long is cut,
// and a number keeps it apart from others of the same beginning.
xstring script_name(const xstring& table, const xstring& stamp, u64 number) {
    xstring digits = algorithm::str::hex_from_raw(table.data, table.length, {});
    const xstring end = '_' + stamp;
    if (digits.length + end.length <= longest_file_name) return digits + end;
    const xstring numbered = end + '_' + xstring::to_string(number);
    digits.resize((longest_file_name - numbered.length) / 2 * 2);
    return digits + numbered;
}

bool pack(const xstring& archive, const adt::vector<xstring>& scripts) {
    pk::tar_v1 packed;
    if (!packed.create(archive)) return util::refuse("open file '%.*s' failed\n", archive);
    bool whole = true;
    for (const xstring& script : scripts) whole = whole && packed.app(script);
    if (whole && packed.finish()) return true;
    std::printf("tar app failed.\n");
    return false;
}

// Leaves file as the finished backup, or as it was.
bool finish(const xstring& archive, const xstring& file) {
    const xstring compressed = archive + ".gz";
    if (disk_adt::file_exists(compressed))
        return util::refuse("exists gz file named %.*s\n", compressed);
    if (!pk::gzip_pk_file(archive)) return util::refuse("pk as gzip '%.*s' failed\n", compressed);
    ::unlink(archive.data);
    disk_adt::rec_file whole;
    if (whole.open(compressed, disk_adt::rec_file::mode::existing) && whole.sync() &&
        std::rename(compressed.data, file.data) == 0)
        return true;
    std::printf("rename from gz '%.*s' to '%.*s' failed\n", int(compressed.length), compressed.data,
                int(file.length), file.data);
    ::unlink(compressed.data);
    return false;
}

}  // namespace

bool db::backup(const xstring& file, bool overwrite) {
    if (!overwrite && disk_adt::file_exists(file))
        return util::refuse("exists file named %.*s\n", file);
    xstring stamp = date_time::now().as_str();
    stamp.replace(":", "_");

    adt::vector<xstring> scripts;
    for (auto at = tables.begin(); at; at = tables.next(at)) {
        if (at->value.second->cols() == 0) continue;  // no statement makes such a table
        const xstring& name = at->value.first;
        scripts.push_back(script_name(name, stamp, scripts.size));
        if (at->value.second->save_as_sql(scripts[scripts.size - 1], name, false)) continue;
        remove_all(scripts);
        return util::refuse("table %.*s is empty.\n", name);
    }

    const xstring archive = "qdb" + stamp;
    if (!pack(archive, scripts) || !finish(archive, file))
        return util::refuse(
            "backup failed the file with suffix '_%.*s', you should delete it manually.", stamp);
    remove_all(scripts);
    return true;
}

}  // namespace vor::db::disk
