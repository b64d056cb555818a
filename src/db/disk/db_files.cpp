// Files in and out of a table that is called by its name.

#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "util/refuse.h"

namespace vor::db::disk {

bool db::import_tab_from_csv(const xstring& name, const xstring& file, const xstring& separator,
                             bool hex) {
    tab* table = tab_of(name);
    return table && table->import_csv(file, separator, hex);
}

bool db::load_tab_from_csv(const xstring& name, const xstring& file, const xstring& separator,
                           bool hex, bool big) {
    tab* table = tab_of(name);
    return table && table->load_columns(file, separator, hex, big);
}

bool db::save_tab(const xstring& name, const xstring& file, bool overwrite) {
    const tab* table = tab_of(name);
    return table ? table->save_as_sql(file, name, overwrite)
                 : util::refuse("not exists table named %.*s\n", name);
}

}  // namespace vor::db::disk
