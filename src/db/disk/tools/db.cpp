// Tables of a database: counting, renaming and dropping all, new ones by their name alone.
//
// Like creating and dropping, all but the count needs the database's lock exclusively.

#include <cstdio>

#include "db/disk/catalogue.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"

namespace vor::db::disk {

u64 db::tab_count() const {
    return tables.count;
}

bool db::clear_tabs() {
    while (tables.count) {
        const xstring name = tables.begin()->value.first;
        if (!drop_tab(name)) return false;
    }
    return true;
}

bool db::rename_tab(const xstring& from, const xstring& to) {
    const tab* table = tab_of(from);
    if (!table || !table->registered || is_exists_tab(to) || !usable_table_name(to)) return false;
    if (!commit_unit::settle(*this) || !flush_journal()) return false;
    const xstring path = path_of(dir, to);
    if (!is_free(to)) return false;

    catalogue::change change(*meta, catalogue::op::rename, from);
    // The slot first: repair reads there under which name the directory may be.
    if (!change || !meta->rename(change.slot, to)) return false;
    tables.erase(from);
    const bool moved = std::rename(path_of(dir, from).data, path.data) == 0;
    if (!moved && !meta->rename(change.slot, from)) {
        change.leave_to_repair();
        return false;
    }
    const xstring& name = moved ? to : from;
    tables.insert_or_assign(name) = std::make_unique<tab>(*this, name, true);
    return change.finish() && moved;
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

// The table is never registered, so its end removes its files. Those that a killed process leaves
// go when a table of that name is made.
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

}  // namespace vor::db::disk
