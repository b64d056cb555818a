// Files in and out of a table that is called by its name.

#include <cstdio>

#include "db/disk/db.h"
#include "db/disk/tab.h"

namespace vor::db::disk {

bool db::import_tab_from_csv(const xstring& name, const xstring& file, const xstring& separator) {
    tab* table = tab_of(name);
    return table && table->import_csv(file, separator, false);
}

bool db::import_tab_from_csvs(const xstring& name, const xstring& file, const xstring& separator) {
    tab* table = tab_of(name);
    return table && table->import_csv(file, separator, true);
}

bool db::load_tab_from_csv(const xstring& name, const xstring& file, const xstring& separator,
                           bool big) {
    tab* table = tab_of(name);
    return table && table->load_columns(file, separator, false, big);
}

bool db::load_tab_from_csvs(const xstring& name, const xstring& file, const xstring& separator,
                            bool big) {
    tab* table = tab_of(name);
    return table && table->load_columns(file, separator, true, big);
}

bool db::save_tab(const xstring& name, const xstring& file, bool overwrite) {
    if (const tab* table = tab_of(name)) return table->save_as_sql(file, name, overwrite);
    std::printf("not exists table named %.*s\n", int(name.length), name.data);
    return false;
}

}  // namespace vor::db::disk
