// The entries of the per-type tables for one type of values. tab_tables.h says what each does.

#pragma once

#include <mutex>

#include "db/disk/field_bulk.h"
#include "db/disk/tab_tables.h"

namespace vor::db::disk {

template <class T>
struct tab_column_ops {
    using column = field<T>;
    using guard = std::unique_lock<std::shared_mutex>;

    static column& of(tab_fd& fd) { return static_cast<column&>(*fd.field); }

    static bool from(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt, u16 cache_level) {
        const guard lock(fd.lock);
        fd.vi = column_type<T>::info;
        fd.type = column_type<T>::index;
        fd.field = column::open(log, fd.path, opt, cache_level);
        return fd.field != nullptr;
    }

    static std::unique_ptr<column_builder> build(const adt::string::xstring& path,
                                                 bool allow_repeat) {
        return std::make_unique<field_builder<T>>(path, allow_repeat);
    }

    static tab_tables::stores stores(tab_fd& fd) {
        return {&of(fd).store(), of(fd).by_value().store()};
    }

    static void reload(tab_fd& fd) {
        const guard lock(fd.lock);
        of(fd).reload();
    }

    static u64 size(tab_fd& fd) {
        const guard lock(fd.lock);
        return of(fd).size();
    }

    static bool insert(tab_fd& fd, const val& v) {
        if (v.is_null()) return false;
        const guard lock(fd.lock);
        return of(fd).insert(static_cast<T>(v));
    }

    static bool undo_insert(tab_fd& fd) {
        const guard lock(fd.lock);
        return of(fd).undo_insert();
    }

    static bool update_by_id(tab_fd& fd, u64 id, const val& v) {
        if (v.is_null()) return false;
        const guard lock(fd.lock);
        return of(fd).update(id, static_cast<T>(v));
    }

    static bool update_rows(tab_fd& fd, const row_order& rows, const dataset::col& values) {
        const guard lock(fd.lock);
        return of(fd).update_rows(rows, [&](u64 at, T& v) {
            val room;
            const val* cell = as_column(values.val_at(at), fd.vi, room);
            if (cell) v = static_cast<T>(*cell);
            return cell != nullptr;
        });
    }

    static bool delete_rows(tab_fd& fd, const adt::vector<u64>& ids) {
        const guard lock(fd.lock);
        if (ids.size != 1) return of(fd).delete_rows(ids);
        of(fd).delete_by_id(ids[0]);
        return true;
    }

    static bool reinsert(tab_fd& fd, u64 id, const val& v) {
        if (v.is_null()) return false;
        const guard lock(fd.lock);
        return of(fd).reinsert({id, static_cast<T>(v)});
    }

    static bool select_by_id(tab_fd& fd, u64 id, val& out) {
        const guard lock(fd.lock);
        T v;
        const bool found = of(fd).select_by_id(id, v);
        out = val(v);
        return found;
    }

    static u64 select_by_id_continous(tab_fd& fd, const row_order& rows, cell_at cell,
                                      void* result) {
        const guard lock(fd.lock);
        return of(fd).select_by_id_continous(
            rows, [=](u64 at, const T& v) { cell(result, at) = val(v); });
    }

    static bool sel_sfn(tab_fd& fd, op_type op, const val& a, const val& b, adt::vector<u64>& out) {
        const guard lock(fd.lock);
        adt::vector<u64> ids;
        const bool found =
            op >= op_type::nth || op == op_type::all
                ? by_position(of(fd), op, static_cast<u64>(a), static_cast<u64>(b), ids)
                : by_value(of(fd).by_value(), op, a, b, ids);
        if (found) out.swap(ids);
        return found;
    }

private:
    static bool by_position(const column& c, op_type op, u64 a, u64 b, adt::vector<u64>& ids) {
        switch (op) {
            case op_type::all:
                return c.select_all(ids);
            case op_type::nth:
                return c.select_nth(a, ids);
            case op_type::first:
                return c.select_first(ids);
            case op_type::last:
                return c.select_last(ids);
            case op_type::range:
                return c.select_range(a, b, ids);
            case op_type::first_k:
                return c.select_first_k(a, ids);
            case op_type::last_k:
                return c.select_last_k(a, ids);
            default:
                return false;
        }
    }

    // Where there are fewer than k entries, a condition takes those.
    static bool by_value(const index<T>& idx, op_type op, const val& a, const val& b,
                         adt::vector<u64>& ids) {
        const T lo(a);
        const T hi(b);
        switch (op) {
            case op_type::max_k:
                return idx.select_max_k(static_cast<u64>(a), ids) || ids.size;
            case op_type::min_k:
                return idx.select_min_k(static_cast<u64>(a), ids) || ids.size;
            case op_type::max:
                return idx.select_max_k(1, ids);
            case op_type::min:
                return idx.select_min_k(1, ids);
            case op_type::eq:
                return idx.select_eq(lo, ids);
            case op_type::gt:
                return idx.select_gt(lo, ids);
            case op_type::lt:
                return idx.select_lt(lo, ids);
            case op_type::ge:
                return idx.select_ge(lo, ids);
            case op_type::le:
                return idx.select_le(lo, ids);
            case op_type::btw_lege:
                return idx.select_btw_lege(lo, hi, ids);
            case op_type::btw_ltge:
                return idx.select_btw_ltge(lo, hi, ids);
            case op_type::btw_legt:
                return idx.select_btw_legt(lo, hi, ids);
            case op_type::btw_ltgt:
                return idx.select_btw_ltgt(lo, hi, ids);
            default:
                return false;
        }
    }
};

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
