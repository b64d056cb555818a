#include "db/sql/distinct_rows.h"

#include "disk_adt/row_set.h"

namespace vor::db::sql {

bool drops_repeated(const node& select_one) {
    const node* post = child(select_one, r_dataset_post);
    const node* filter = post ? child(*post, r_filter) : nullptr;
    const node* each = filter ? child(*filter, r_line_inter_expr) : nullptr;
    if (!each || child(*each, r_expr)) return false;
    const node* where = child(select_one, r_where);
    return where && !child(*where, r_where_cond);
}

bool find_distinct(const disk::tab& table, const disk::name_list& columns, disk::id_list& out) {
    if (columns.size != 1 || !table.find_id(columns[0], disk::op_type::one_each, {}, {}, out))
        return false;
    disk_adt::sort_ids(out);
    return true;
}

}  // namespace vor::db::sql
