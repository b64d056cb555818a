// Opening, closing and describing a table.

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <mutex>
#include <new>

#include "db/disk/catalogue.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"
#include "disk_adt/journal.h"
#include "util/new_file.h"
#include "util/refuse.h"
#include "util/settings.h"

namespace vor::db::disk {

namespace {

// How the repair of the catalogue moves and removes a column's files.
struct columns_of_dir final : catalogue::owner {
    explicit columns_of_dir(const xstring& directory) : dir(directory) {}

    bool move_files(const xstring& from, const xstring& to) override {
        return !usable_column_name(from) || !usable_column_name(to) ||
               column_files::rename(path_of(dir, from), path_of(dir, to));
    }
    bool remove_files(const xstring& name) override {
        return !usable_column_name(name) || column_files::remove(path_of(dir, name));
    }
    bool bring_back_files(const xstring& name) override {
        return column_files::bring_back(path_of(dir, name));
    }
    bool install_files() override {
        leftovers left;
        bool done = find_leftovers(dir, left);
        for (const xstring& name : left.with_new)
            done = done && column_files::install_new(path_of(dir, name));
        return done;
    }

    const xstring& dir;
};

void remove_leftovers(const xstring& dir) {
    leftovers left;
    find_leftovers(dir, left);
    for (const xstring& name : left.with_new) column_files::remove_new(path_of(dir, name));
    for (const xstring& name : left.with_aside) column_files::remove_aside(path_of(dir, name));
    util::remove_temporaries(dir);
}

}  // namespace

tab::tab(db& database, const xstring& name, bool is_registered)
    : owner(database),
      tab_name(name),
      dir(path_of(database.path(), name)),
      registered(is_registered) {
    auto slots = std::make_unique<catalogue>(dir, catalogue::column_details);
    bool ok;
    if (registered) mark_unfinished(dir, false);
    if (!registered && !disk_adt::file_exists(dir)) {
        ok = ::mkdir(dir.data, 0755 | unfinished) == 0;
        if (ok) mark_unfinished(dir, true);  // mkdir ignores the bit in some shared folders
        ok = ok && slots->create();
    } else {
        columns_of_dir files(dir);
        ok = slots->open(files);
    }
    if (!ok) {
        fault = slots->failure();
        can_be_used();
        return;
    }
    meta = std::move(slots);
    open_columns();
    keep_in_step(0);
}

tab::tab(db& database, const xstring& name, const xstring& known_fault)
    : owner(database),
      tab_name(name),
      dir(path_of(database.path(), name)),
      fault(known_fault),
      registered(true) {
    can_be_used();
}

tab::~tab() {
    close();
    // A damaged catalogue may hold a table named after one of the database's own files.
    if (!registered && usable_table_name(tab_name) && !remove_tree(dir)) owner.interrupted = true;
}

bool tab::is_open() const {
    return meta && complete && !meta->is_half_way();
}

bool tab::can_be_used() const {
    const xstring_view reason =
        fault.length ? xstring_view(fault) : xstring_view("a change to it is unfinished");
    return is_open() || util::refuse("the table %.*s can't be used: %.*s.\n", tab_name, reason);
}

// A table that was refused is closed while other statements run, so nothing here flushes the
// journal unless that holds changes of this table.
void tab::close() {
    const std::unique_lock hold(lock);
    if (columns.count) (void)commit_unit::settle(owner);
    columns.clear();
    meta.reset();
}

void tab::open_columns() {
    remove_leftovers(dir);
    for (const catalogue::slot& slot : meta->used()) {
        const column_def def = unpack(slot.details);
        if (def.type.index() == no_column_type || columns.find(slot.name)) continue;
        if (column_files::hold_rows(path_of_column(slot.name)))
            (void)open_column(slot.name, def, 0);
    }
    find_faults();
    can_be_used();
}

// The table must not be used without a column that can't be opened for now, nor without one that
// has files but no slot: a damaged catalogue has lost it.
void tab::find_faults() {
    complete = true;
    fault = {};
    const auto add = [this](const xstring& what) {
        complete = false;
        if (!fault.length) fault = what;
    };
    for (const catalogue::slot& slot : meta->used()) {
        if (unpack(slot.details).type.index() != no_column_type && !column_at(slot.name))
            add(column_files::fault_of(path_of_column(slot.name)));
    }
    for (const xstring& column : columns_in(dir)) {
        if (!column_at(column)) add(path_of(dir, "meta") + " doesn't list the column " + column);
    }
}

bool tab::change_columns(catalogue_op code, const xstring& column,
                         const std::function<bool(u64 slot)>& work) {
    if (code != catalogue_op::make && !can_be_emptied(dir)) return util::report_errno(dir);
    const u64 last_id = now_id();
    const bool was_open = is_open();
    bool closed = meta->is_half_way();
    columns_of_dir files(dir);
    files.lasts = lasts();
    files.close_files = [&] {
        closed = true;
        columns.clear();
    };
    const bool done = meta->change(code, column, files, work);
    if (closed) {
        is_interrupted = was_open || meta->is_half_way();
        open_again(last_id);
    }
    if (done) commit_unit::overlook_damage(owner);
    return done;
}

void tab::open_again(u64 last_id) {
    complete = false;
    fault = {};
    try {
        columns_of_dir files(dir);
        if (meta->go_on(files)) {
            open_columns();
            keep_in_step(last_id);
        }
    } catch (const std::bad_alloc&) {
        util::refuse("%.*s: it needs more memory than is free.\n", dir);
    }
    is_interrupted &= !is_open();
    if (is_interrupted) owner.interrupted = true;
}

// Columns hold the same rows unless files were lost or replaced. Even then, the next row gets the
// same id in all of them.
void tab::keep_in_step(u64 last_id) {
    bool same = true;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        tab_fd& column = *at->value.second;
        same = same && column.size() == rows();
        last_id = std::max(last_id, column.field->last_id);
    }
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        at->value.second->field->last_id = last_id;
    }
    if (same) return;
    std::printf("the columns of the table %.*s don't hold the same rows.\n", int(tab_name.length),
                tab_name.data);
}

bool tab::open_column(const xstring& name, const column_def& def, u64 last_id) {
    auto column = std::make_unique<tab_fd>();
    column->path = path_of_column(name);
    if (!column->open(def.type.index(), owner.journal(), def.opt, cache_level())) return false;
    if (column->field->last_id < last_id) column->field->last_id = last_id;
    columns.insert_or_assign(name) = std::move(column);
    return true;
}

u16 tab::cache_level() const {
    const auto own = util::cache_table.find(tab_name);
    return own ? own->value.second : util::max_cache_level;
}

xstring tab::path_of_column(const xstring& column) const {
    return path_of(dir, column);
}

tab_fd* tab::column_at(const xstring& column) const {
    const auto at = columns.find(column);
    return at ? at->value.second.get() : nullptr;
}

bool tab::columns_at(const name_list& names, row_target& out) const {
    for (const xstring& name : names) {
        out.push_back(column_at(name));
        if (!out[out.size - 1]) return util::refuse("not exists field named %.*s\n", name);
    }
    return true;
}

tab_fd* tab::reference() const {
    return columns.count ? columns.begin()->value.second.get() : nullptr;
}

bool tab::lasts() const {
    return registered && owner.journal().lasts;
}

u64 tab::cols() const {
    return columns.count;
}

u64 tab::fields_name(name_list& out) const {
    for (auto at = columns.begin(); at; at = columns.next(at)) out.push_back(at->value.first);
    return out.size;
}

bool tab::is_exists_field(const xstring& column) const {
    return column == row_id_name || columns.find(column);
}

bool tab::vi_of(const xstring& column, val_info& out) const {
    if (const tab_fd* slot = column_at(column)) {
        out = slot->vi;
        return true;
    }
    if (!(column == row_id_name)) return false;
    out = column_type<u64>::info;
    return true;
}

bool tab::fields_info(dataset& out) const {
    const auto text = [](const xstring_view& s) { return val::fs_from_str(s); };
    out.resize(columns.count, 3);
    out.names.resize(0);
    for (const char* title : {"name", "type", "allow repeat"}) out.names.push_back(xstring(title));
    u64 i = 0;
    for (auto at = columns.begin(); at; at = columns.next(at)) {
        const tab_fd& slot = *at->value.second;
        dataset::row& row = out.row_at(i++);
        row.id = dataset::no_row;
        row.values[0] = text(at->value.first);
        row.values[1] = text(type_name_t[slot.type]);
        row.values[2] = text(slot.field->allow_repeat ? "Yes" : "No");
    }
    return true;
}

}  // namespace vor::db::disk
