// The entries of the per-type tables for one type of values. tab_tables.h says what each does.
//
// Each column type has a unit of its own that compiles them: column_type.cpp.in.

#pragma once

#include <mutex>

#include "db/disk/field_bulk.h"
#include "db/disk/tab_tables.h"

namespace vor::db::disk {

template <class T>
struct tab_column_ops {
    static bool open(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt, u16 cache_level);
    static std::unique_ptr<column_builder> builder(const adt::string::xstring& path,
                                                   const fd_opt& opt);
    static tab_fd::stores files(tab_fd& fd);
    static void reload(tab_fd& fd);
    static u64 size(tab_fd& fd);

    static bool insert(tab_fd& fd, const val& v);
    static bool undo_insert(tab_fd& fd);
    static bool update(tab_fd& fd, u64 id, const val& v);
    static bool update_rows(tab_fd& fd, const row_order& rows, const dataset::col& values);
    static bool delete_rows(tab_fd& fd, const adt::vector<u64>& ids);
    static bool reinsert(tab_fd& fd, u64 id, const val& v);

    static bool select(tab_fd& fd, op_type op, const val& a, const val& b, adt::vector<u64>& out);
    static bool select_few(tab_fd& fd, const bounds<val>& within, portion wanted,
                           adt::vector<u64>& out);
    static bool find_stretch(tab_fd& fd, const bounds<val>& within, bool learn, row_stretch& out);
    static bool read(tab_fd& fd, u64 id, val& out);
    static u64 read_rows(tab_fd& fd, const row_order& rows, cells_at out);
};

template <class T>
field<T>& column_of(tab_fd& fd) {
    return static_cast<field<T>&>(*fd.field);
}

using column_guard = std::unique_lock<std::shared_mutex>;

template <class T>
bool tab_column_ops<T>::open(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt,
                             u16 cache_level) {
    const column_guard lock(fd.lock);
    fd.vi = column_type<T>::info;
    fd.type = column_type<T>::index;
    fd.field = field<T>::open(log, fd.path, opt, cache_level);
    return fd.field != nullptr;
}

template <class T>
std::unique_ptr<column_builder> tab_column_ops<T>::builder(const adt::string::xstring& path,
                                                           const fd_opt& opt) {
    return std::make_unique<field_builder<T>>(path, opt);
}

template <class T>
tab_fd::stores tab_column_ops<T>::files(tab_fd& fd) {
    return {&column_of<T>(fd).store(), &column_of<T>(fd).by_value()};
}

template <class T>
void tab_column_ops<T>::reload(tab_fd& fd) {
    const column_guard lock(fd.lock);
    column_of<T>(fd).reload();
}

template <class T>
u64 tab_column_ops<T>::size(tab_fd& fd) {
    const column_guard lock(fd.lock);
    return column_of<T>(fd).size();
}

template <class T>
bool tab_column_ops<T>::insert(tab_fd& fd, const val& v) {
    if (v.is_null()) return false;
    const column_guard lock(fd.lock);
    return column_of<T>(fd).insert(static_cast<T>(v));
}

template <class T>
bool tab_column_ops<T>::undo_insert(tab_fd& fd) {
    const column_guard lock(fd.lock);
    return column_of<T>(fd).undo_insert();
}

template <class T>
bool tab_column_ops<T>::update(tab_fd& fd, u64 id, const val& v) {
    if (v.is_null()) return false;
    const column_guard lock(fd.lock);
    return column_of<T>(fd).update(id, static_cast<T>(v));
}

template <class T>
bool tab_column_ops<T>::update_rows(tab_fd& fd, const row_order& rows, const dataset::col& values) {
    const column_guard lock(fd.lock);
    return column_of<T>(fd).update_rows(rows,
                                        [&](u64 at, T& v) { return value_at(values, at, v); });
}

template <class T>
bool tab_column_ops<T>::delete_rows(tab_fd& fd, const adt::vector<u64>& ids) {
    const column_guard lock(fd.lock);
    if (ids.size != 1) return column_of<T>(fd).delete_rows(ids);
    column_of<T>(fd).delete_by_id(ids[0]);
    return true;
}

template <class T>
bool tab_column_ops<T>::reinsert(tab_fd& fd, u64 id, const val& v) {
    if (v.is_null()) return false;
    const column_guard lock(fd.lock);
    return column_of<T>(fd).reinsert({id, static_cast<T>(v)});
}

template <class T>
bool tab_column_ops<T>::select(tab_fd& fd, op_type op, const val& a, const val& b,
                               adt::vector<u64>& out) {
    const column_guard lock(fd.lock);
    adt::vector<u64> ids;
    const bool found = column_of<T>(fd).select(op, a, b, ids);
    if (found) out.swap(ids);
    return found;
}

template <class T>
bool tab_column_ops<T>::select_few(tab_fd& fd, const bounds<val>& within, portion wanted,
                                   adt::vector<u64>& out) {
    const column_guard lock(fd.lock);
    return column_of<T>(fd).select_few(within, wanted, out);
}

template <class T>
bool tab_column_ops<T>::find_stretch(tab_fd& fd, const bounds<val>& within, bool learn,
                                     row_stretch& out) {
    const column_guard lock(fd.lock);
    return column_of<T>(fd).find_stretch(within, learn, out);
}

template <class T>
bool tab_column_ops<T>::read(tab_fd& fd, u64 id, val& out) {
    const column_guard lock(fd.lock);
    T v;
    const bool found = column_of<T>(fd).select_by_id(id, v);
    out = val(v);
    return found;
}

template <class T>
u64 tab_column_ops<T>::read_rows(tab_fd& fd, const row_order& rows, cells_at out) {
    const column_guard lock(fd.lock);
    return column_of<T>(fd).select_by_id_continous(rows,
                                                   [=](u64 at, const T& v) { out[at] = val(v); });
}

// The value type with this index.
template <u8 index>
struct type_at;
#define VOR_TYPE_AT(T, ...)                 \
    template <>                             \
    struct type_at<column_type<T>::index> { \
        using type = T;                     \
    };
VOR_COLUMN_TYPES(VOR_TYPE_AT)
#undef VOR_TYPE_AT

}  // namespace vor::db::disk
