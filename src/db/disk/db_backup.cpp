// A backup is one file: a script for each table (tab::save_as_sql), packed into an archive
// (pk/tar.h) and compressed (pk/gzip.h). Until it is compressed, the archive is an unnamed file.

#include <cerrno>

#include "algorithm/str.h"
#include "db/date.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "pk/gzip.h"
#include "pk/tar.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

// Two hex digits for each byte of the table's name, then the stamp. A name that gets too long is
// cut, and a number tells it from others with the same beginning.
xstring script_name(const xstring& table, const xstring& stamp, u64 number) {
    xstring digits = algorithm::str::hex_from_raw(table.data, table.length, {});
    const xstring end = '_' + stamp;
    constexpr u64 longest = pk::tar_v1::longest_name;
    if (digits.length + end.length <= longest) return digits + end;
    const xstring numbered = end + '_' + xstring::to_string(number);
    digits.resize((longest - numbered.length) / 2 * 2);
    return digits + numbered;
}

}  // namespace

bool db::backup(const xstring& file, bool overwrite, const std::function<void()>& all_read) {
    using util::new_file;
    const auto refuse_target = [&] {
        return errno == EEXIST ? util::refuse("exists file named %.*s\n", file)
                               : util::report_errno(file);
    };
    new_file target, archive;
    if (!target.open(file, overwrite ? new_file::old::goes : new_file::old::stays))
        return refuse_target();
    if (!archive.open_unnamed(dir)) return util::report_errno(dir);

    xstring stamp = date_time::now().as_str();
    stamp.replace(":", "_");
    pk::tar_v1 scripts(archive);
    u64 number = 0;
    adt::vector<xstring> names;
    tables_name(names);
    for (const xstring& name : names) {
        const tab* table = tab_of(name);
        if (!table->can_be_used()) return false;
        if (table->cols() == 0) continue;  // no statement makes such a table
        if (!scripts.app(script_name(name, stamp, number++))) return util::report_errno(dir);
        if (!table->save_as_sql(archive, name))
            return archive.is_whole() ? false : util::report_errno(dir);
    }
    if (!scripts.finish()) return util::report_errno(dir);
    if (all_read) all_read();
    const xstring_view content = archive.content();
    if (!content.data) return util::report_errno(dir);
    return (pk::gzip_pk_file(content, "qdb" + stamp, target) && target.finish()) || refuse_target();
}

}  // namespace vor::db::disk
