#include "db/disk/tab_tables.h"

#include "db/disk/tab_column_ops.h"

namespace vor::db::disk {

#define VOR_ELSEWHERE(T, ...) extern template struct tab_column_ops<T>;
VOR_COLUMN_TYPES(VOR_ELSEWHERE)
#undef VOR_ELSEWHERE

// table = what pick<T>() gives for each type.
template <class picker>
constexpr auto each_type(picker pick) {
#define VOR_ENTRY(T, ...) pick.template operator()<T>(),
    return std::array{VOR_COLUMN_TYPES(VOR_ENTRY)};
#undef VOR_ENTRY
}

#define VOR_TABLE(name, fn)                                 \
    constinit decltype(tab_tables::name) tab_tables::name = \
        each_type([]<class T>() { return &tab_column_ops<T>::fn; });

VOR_TABLE(from_fd_fn_t, open)
VOR_TABLE(build_fd_fn_t, builder)
VOR_TABLE(stores_fd_fn_t, files)
VOR_TABLE(reload_fd_fn_t, reload)
VOR_TABLE(size_fd_fn_t, size)
VOR_TABLE(ins_fd_fn_t, insert)
VOR_TABLE(uins_fd_fn_t, undo_insert)
VOR_TABLE(ubid_fd_fn_t, update)
VOR_TABLE(ubic_fd_fn_t, update_rows)
VOR_TABLE(dbic_fd_fn_t, delete_rows)
VOR_TABLE(rins_fd_fn_t, reinsert)
VOR_TABLE(sel_fd_sfn_t, select)
VOR_TABLE(few_fd_sfn_t, select_few)
VOR_TABLE(stretch_fd_sfn_t, find_stretch)
VOR_TABLE(sbid_fd_fn_t, read)
VOR_TABLE(sbic_fd_fn_t, read_rows)

}  // namespace vor::db::disk
