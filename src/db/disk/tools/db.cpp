// Counting, renaming, creating and dropping the tables of a database, and changing them by name.

#include <algorithm>
#include <cstdio>

#include "db/disk/catalogue.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "disk_adt/journal.h"
#include "util/refuse.h"

namespace vor::db::disk {

u64 db::tab_count() const {
    adt::vector<xstring> names;
    return tables_name(names);
}

bool db::clear_tabs() {
    adt::vector<xstring> names;
    tables_name(names);
    return std::all_of(names.begin(), names.end(), [&](const xstring& n) { return drop_tab(n); });
}

// The old name is passed by value: it may be the one that the table itself keeps.
bool db::rename_tab(xstring from, const xstring& to) {
    const tab* table = tab_of(from);
    if (!table || !table->registered || !usable_table_name(to)) return false;
    claim taken(*this, to);
    if (!taken || !commit_unit::settle(*this) || !log->flush() || !is_free(to)) return false;

    const bool was_open = table->is_open();
    std::unique_ptr<tab> renamed;
    // The slot first: repair reads from it under which name the directory may be.
    const auto move = [&](u64 slot) {
        if (!meta->rename(slot, to) || !tables.erase(from) ||
            std::rename(path_of(dir, from).data, path_of(dir, to).data) != 0)
            return false;
        renamed = std::make_unique<tab>(*this, to, true);
        return renamed->is_open() || !was_open;
    };
    const auto end_table = [&] {
        renamed.reset();
        tables.erase(from);
    };
    if (change_tables(catalogue_op::rename, from, move, end_table)) {
        tables.find(to)->value.second = std::move(renamed);
        taken.keep();
        return true;
    }
    if (!tab_of(from)) tables.insert_or_assign(from) = std::make_unique<tab>(*this, from, true);
    return false;
}

bool db::insert_tab(const xstring& name) {
    return insert_tab(make_tab(name));
}

bool db::insert_tab_at(u64 slot, const xstring& name) {
    return slot != any_slot && insert_tab(make_tab(name), slot);
}

bool db::tab2md(u64 slot, const xstring& name) {
    return insert_tab_at(slot, name);
}

// The table is never registered, so destroying it removes its files. What a killed process leaves
// is removed when the database is opened.
bool db::mem_itd(const xstring& name) {
    std::unique_ptr<tab> table = make_tab(name);
    if (!table) return false;
    table->claimed.keep();
    tables.insert_or_assign(name) = std::move(table);
    return true;
}

bool db::tab2mem(const xstring& name) {
    return mem_itd(name);
}

bool db::truncate_tab(const xstring& name) {
    tab* table = tab_of(name);
    return table && table->truncate();
}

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
