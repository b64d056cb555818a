#include "db/disk/tab_fd.h"

#include <cstring>

#include "db/disk/tab_tables.h"
#include "disk_adt/node_store.h"
#include "util/refuse.h"

namespace vor::db::disk {

// No name has a "/" in it.
adt::string::xstring_view tab_fd::name() const {
    const char* slash = std::strrchr(path.data, '/');
    const char* const begin = slash ? slash + 1 : path.data;
    return {begin, path.length - u64(begin - path.data)};
}

bool tab_fd::refuse(const adt::string::xstring_view& name, val_info type, const val& v) {
    return v.is_null() ? util::refuse("the field named %.*s takes no NULL.\n", name)
                       : util::refuse("the field named %.*s of type %s can't take %.*s\n", name,
                                      type_name_t[type.index()], val::shown_str(v));
}

bool tab_fd::refuse_repeat(const adt::string::xstring_view& table, const val& v) const {
    return util::refuse(
        "the field named %.*s of %.*s already contains %.*s: columns declared without (true) are "
        "unique.\n",
        name(), table, val::shown_str(v));
}

bool tab_fd::open(u64 type_index, disk_adt::journal& log, const fd_opt& opt, u16 cache_level) {
    if (!tab_tables::from_fd_fn_t[type_index](*this, log, opt, cache_level)) return false;
    const auto [rows, idx] = files();
    for (disk_adt::node_store* store : {rows, idx->store()})
        if (store) store->used_under(lock);
    return true;
}

std::unique_ptr<column_builder> tab_fd::builder() const {
    return tab_tables::build_fd_fn_t[type](path, *field);
}

tab_fd::stores tab_fd::files() {
    return tab_tables::stores_fd_fn_t[type](*this);
}

void tab_fd::reload() {
    tab_tables::reload_fd_fn_t[type](*this);
}

u64 tab_fd::size() {
    return tab_tables::size_fd_fn_t[type](*this);
}

bool tab_fd::insert(const val& v) {
    val room;
    const val* cell = as_column(v, vi, room);
    return cell && tab_tables::ins_fd_fn_t[type](*this, *cell);
}

bool tab_fd::undo_insert() {
    return tab_tables::uins_fd_fn_t[type](*this);
}

bool tab_fd::update(u64 id, const val& v) {
    val room;
    const val* cell = as_column(v, vi, room);
    return cell && tab_tables::ubid_fd_fn_t[type](*this, id, *cell);
}

bool tab_fd::reinsert(u64 id, const val& v) {
    val room;
    const val* cell = as_column(v, vi, room);
    return cell && tab_tables::rins_fd_fn_t[type](*this, id, *cell);
}

bool tab_fd::update_rows(const row_order& rows, const dataset::col& values) {
    return tab_tables::ubic_fd_fn_t[type](*this, rows, values);
}

bool tab_fd::delete_rows(const adt::vector<u64>& ids) {
    return tab_tables::dbic_fd_fn_t[type](*this, ids);
}

bool tab_fd::select(op_type op, const val& a, const val& b, adt::vector<u64>& out) {
    return tab_tables::sel_fd_sfn_t[type](*this, op, a, b, out);
}

bool tab_fd::select_few(const bounds<val>& within, portion wanted, adt::vector<u64>& out) {
    return tab_tables::few_fd_sfn_t[type](*this, within, wanted, out);
}

bool tab_fd::find_stretch(const bounds<val>& within, bool learn, row_stretch& out) {
    return tab_tables::stretch_fd_sfn_t[type](*this, within, learn, out);
}

bool tab_fd::read(u64 id, val& out) {
    return tab_tables::sbid_fd_fn_t[type](*this, id, out);
}

u64 tab_fd::read_rows(const row_order& rows, cells_at out) {
    return tab_tables::sbic_fd_fn_t[type](*this, rows, out);
}

}  // namespace vor::db::disk
