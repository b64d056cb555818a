// Adding, replacing, renaming and dropping columns.

#include <algorithm>
#include <thread>

#include "db/disk/catalogue.h"
#include "db/disk/column_builder.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/disk/db.h"
#include "db/disk/tab.h"
#include "db/disk/tab_tables.h"
#include "disk_adt/journal.h"
#include "disk_adt/node_store.h"
#include "util/refuse.h"
#include "util/side_by_side.h"

namespace vor::db::disk {

namespace {

// The value that existing rows get in a new column.
const val& default_of(u8 type_index) {
#define VOR_DEFAULT(T, ...) val(T{}),
    static const val defaults[] = {VOR_COLUMN_TYPES(VOR_DEFAULT)};
#undef VOR_DEFAULT
    return defaults[type_index];
}

// Whether a column can hold the value unchanged.
bool takes(val_info type, const val& v, val& cell) {
    if (val_to_column(v, type, cell) != fit::taken) return false;
    return !(type.is_float() && v.info().is_integer()) || cell == v;
}

std::unique_ptr<column_builder> builder_at(const xstring& path, val_info type, const fd_opt& opt) {
    return tab_tables::build_fd_fn_t[type.index()](path, opt);
}

}  // namespace

bool tab::settle() const {
    return commit_unit::settle(owner) && owner.journal().flush();
}

// Existing rows get the default value or, in a unique column, 0, 1, 2, ..., truncated to the type:
// an i08 column takes 256 rows. Types that no number converts to keep the default, so they take one
// row.
bool tab::fill(column_builder& built, val_info type, bool repeat) const {
    const disk_adt::damage_watch damage;
    id_list ids;
    if (rows()) all_id(ids);
    // The reference column may be damaged.
    if (ids.size != rows() || damage.met()) return false;
    for (u64 i = 0; i < ids.size; ++i) {
        const val counted = repeat ? val() : val::val_x2val(val(i), type);
        const val& cell = counted.is_null() ? default_of(type.index()) : counted;
        if (!built.add(ids[i], cell)) return false;
    }
    const u64 said = util::lines_said();
    if (built.build()) return true;
    if (said != util::lines_said()) return false;
    return util::refuse(repeat ? "the column could not be written.\n"
                               : "the existing rows can't all get different values: declare the "
                                 "column with (true).\n");
}

// Existing files of that name belong to a column that the catalogue has lost.
bool tab::is_free(const xstring& column) const {
    const xstring path = path_of_column(column);
    return !column_files::exist(path) ||
           util::refuse("files of a column %.*s already exist: move them away first.\n", path);
}

// Commits and syncs first, or the new column's files could hold rows that the others lack.
bool tab::can_add(const xstring& column, val_info type) const {
    if (!usable_column_name(column))
        return util::refuse("a field can't be named '%.*s'.\n", column);
    if (type.index() == no_column_type)
        return util::refuse("the field named %.*s has no type: all its values are NULL.\n", column);
    return can_be_used() && !is_exists_field(column) && is_free(column) &&
           commit_unit::settle(owner) && (!registered || owner.journal().sync());
}

bool tab::add_column(const xstring& column, val_info type, const fd_opt& opt) {
    if (!can_add(column, type)) return false;
    const xstring path = path_of_column(column);
    const auto built = builder_at(path, type, opt);
    return fill(*built, type, opt.allow_repeat) && add_built(column, {type, opt}, *built, now_id());
}

// In parallel: sorting and writing take longest.
bool tab::make_of(const dataset& from, const name_list& names) {
    struct made {
        column_def def;
        std::unique_ptr<column_builder> content;
        u64 rows = 0;  // that were taken
        bool done = false;
    };
    adt::vector<made> all;
    all.resize(names.size);
    for (u64 c = 0; c < names.size; ++c) {
        const xstring* const before = names.begin() + c;
        if (is_exists_field(names[c]) || std::find(names.begin(), before, names[c]) != before)
            return util::refuse("exists field named %.*s\n", names[c]);
        const val_info type = from.common_type(c);
        if (!can_add(names[c], type)) return false;
        const fd_opt opt{.allow_repeat = true, .allow_inc = true, .allow_null = true, .max = 0};
        all[c].def = {type, opt};
        all[c].content = builder_at(path_of_column(names[c]), type, opt);
    }
    util::side_by_side(all.size, std::thread::hardware_concurrency(), [&](u64 c) {
        made& column = all[c];
        val cell;
        for (u64& i = column.rows; i < from.rows(); ++i)
            if (!takes(column.def.type, from.at(i, c), cell) || !column.content->add(i + 1, cell))
                return;
        column.done = column.content->build();
    });
    for (u64 c = 0; c < all.size; ++c) {
        const made& column = all[c];
        if (column.rows < from.rows())
            return tab_fd::refuse(names[c], column.def.type, from.at(column.rows, c));
        if (!column.done || !add_built(names[c], column.def, *column.content, from.rows()))
            return false;
    }
    return true;
}

// The slot is on the device before files take the column's name: repair then knows that they belong
// to it, and removes both.
bool tab::add_built(const xstring& column, const column_def& def, column_builder& built,
                    u64 last_id) {
    u8 details[catalogue::column_details];
    pack(def, details);
    return change_columns(catalogue_op::make, column, [&](u64 slot) {
        built.keep();
        return meta->write(slot, column, details) && (!lasts() || meta->sync()) &&
               column_files::install_new(path_of_column(column)) &&
               open_column(column, def, last_id);
    });
}

// The new column is complete before the old one is touched. From then on the undo record holds the
// old type, and the old files are kept aside: after a kill, repair brings both back.
bool tab::alter_fd(const xstring& column, val_info type, const fd_opt& opt) {
    if (!can_be_used() || !column_at(column) || type.index() == no_column_type) return false;
    if (!settle()) return false;
    const xstring path = path_of_column(column);
    // Repair would mistake what an earlier change has left there for the old files.
    if (!column_files::remove_aside(path)) return util::report_errno(path + ".*.will_delete");
    const auto built = builder_at(path, type, opt);
    if (!fill(*built, type, opt.allow_repeat)) return false;

    const column_def def{type, opt};
    u8 details[catalogue::column_details];
    pack(def, details);
    const u64 last_id = now_id();
    const bool done = change_columns(catalogue_op::alter, column, [&](u64 slot) {
        columns.erase(column);
        if (!column_files::set_aside(path)) return false;
        built->keep();
        return column_files::install_new(path) && meta->write(slot, column, details) &&
               open_column(column, def, last_id);
    });
    if (done) column_files::remove_aside(path);
    return done;
}

bool tab::rename_fd(const xstring& from, const xstring& to) {
    if (!usable_column_name(to)) return util::refuse("a field can't be named '%.*s'.\n", to);
    if (!can_be_used() || !column_at(from) || is_exists_field(to) || !is_free(to)) return false;
    if (!settle()) return false;
    tab_fd& column = *column_at(from);
    const xstring path = path_of_column(to);

    return change_columns(catalogue_op::rename, from, [&](u64 slot) {
        // The slot first: repair reads from it under which name the files may be.
        if (!meta->rename(slot, to) || !column_files::rename(column.path, path)) return false;
        const auto [rows, idx] = column.files();
        rows->follow_files(path + ".dt", path + ".us");
        idx->follow_files(path);
        column.path = path;
        columns.insert_or_assign(to) = std::move(columns.find(from)->value.second);
        return columns.erase(from);
    });
}

bool tab::drop_fd(const xstring& column) {
    const xstring path = path_of_column(column);
    const bool out_of_reach = meta && !complete && !column_at(column) &&
                              usable_column_name(column) &&
                              (meta->find(column) || column_files::exist(path));
    if (!(is_open() && column_at(column)) && !out_of_reach)
        return can_be_used() && util::refuse("not exists field named %.*s\n", column);
    if (!settle()) return false;
    const auto remove = [&] {
        columns.erase(column);
        return column_files::remove(path);
    };
    const auto drop = [&](u64 slot) { return meta->clear(slot) && remove(); };
    const bool done =
        meta->find(column) ? change_columns(catalogue_op::drop, column, drop) : remove();
    if (out_of_reach) find_faults();
    return done;
}

}  // namespace vor::db::disk
