// Builds new files for a column's index, beside those in use, from entries in any order.

#pragma once

#include "db/disk/slot_file.h"
#include "db/types.h"
#include "db/val.h"
#include "disk_adt/bulk_build.h"
#include "disk_adt/entry_sorter.h"
#include "util/settings.h"

namespace vor::db::disk {

using disk_adt::try_build;

// Whether the column has a direct-mapped index (uidx_h.h) in place of a tree.
template <class T>
bool is_direct_mapped(const fd_opt& opt) {
    return column_type<T>::info.is_integer() && !opt.allow_repeat &&
           (opt.range_full || opt.range_ate_f);
}

template <class T>
class idx_builder {
public:
    // column: the prefix of its file names.
    idx_builder(const adt::string::xstring& column, const fd_opt& opt)
        : column(column), opt(opt), entries(util::external_sort_count, column) {}

    [[nodiscard]] bool add(const field_sv<T>& e) { return entries.add({e}); }
    u64 count() const { return entries.count(); }

    val repeated;  // the value that kept the index from being built; else NULL

    // False, with no file left, if a unique index would hold a value twice or any index an entry
    // twice, if a direct-mapped one has no slot for a value, or if a write failed.
    [[nodiscard]] bool build() {
        if constexpr (column_type<T>::info.is_integer()) {
            if (is_direct_mapped<T>(opt)) return build_slots();
        }
        disk_adt::balanced_writer tree(column + ".ix.new", column + ".iu.new", entries.count(),
                                       disk_adt::layout_of<field_sv<T>>(false));
        return each([&](const auto& e) { return tree.put(e); }) && tree.finish();
    }

private:
    bool build_slots() {
        const slot_range<T> range(opt);
        slot_writer slots(column + ".ih.new");
        const auto put = [&](const field_sv<T>& e) {
            const u64 n = range.distance(e.value);
            return range.has(e.value) && slots.put(n, range.taken(n, e.row_id));
        };
        return each(put) && slots.finish();
    }

    template <class taker>
    bool each(taker put) {
        const auto repeats = [&](const auto& a, const auto& b) {
            if (opt.allow_repeat && a.row_id != b.row_id) return false;
            if (adt::order<T>::cmp(a.value, b.value) != 0) return false;
            repeated = val(a.value);
            return true;
        };
        return entries.each(repeats, put);
    }

    const adt::string::xstring column;
    const fd_opt opt;
    disk_adt::entry_sorter<mem::idx_rsv<T>> entries;
};

}  // namespace vor::db::disk
