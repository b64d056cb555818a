#include "db/sql/first_passing.h"

#include <algorithm>

#include "db/sql/evaluators.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/top_rows.h"

namespace vor::db::sql {

using disk::name_list;

namespace {

// The names in an expression. False when one of them isn't known.
bool names_in(const node& part, const name_list& known, name_list& out) {
    if (part.type == r_field_name) {
        const xstring name = fot_name(part);
        if (std::find(out.begin(), out.end(), name) == out.end()) out.push_back(name);
        return std::find(known.begin(), known.end(), name) != known.end();
    }
    for (const node& inner : children(part))
        if (!names_in(inner, known, out)) return false;
    return true;
}

}  // namespace

bool first_passing(u64 count, const tab& table, const name_list& columns, id_list& ids,
                   const std::function<bool(dataset&)>& pass) {
    constexpr u64 block_rows = 4096;
    if (ids.size <= count) return true;
    id_list some, kept;
    dataset block;
    for (u64 at = 0; at < ids.size; at += some.size) {
        some.resize(std::min(block_rows, ids.size - at));
        std::copy_n(ids.data + at, some.size, some.data);
        block.names = columns;
        if (!table.select_from_id(columns, some, block) || !pass(block)) return false;
        for (u64 i = 0; i < block.rows() && kept.size < count; ++i)
            kept.push_back(block.row_at(i).id);
    }
    ids.swap(kept);
    return true;
}

bool keep_first_passing(disk::db& database, const node& select_one, const tab& table,
                        const name_list& shown, id_list& ids) {
    const node* post = child(select_one, r_dataset_post);
    const node* filter = post ? child(*post, r_filter) : nullptr;
    const node* condition = filter ? child(*filter, r_line_inner_expr) : nullptr;
    const u64 count = condition ? first_behind(select_one, *post) : 0;
    name_list names;
    if (count == 0 || calls_function(*condition) || !names_in(*condition, shown, names) ||
        names.size == 0)
        return true;
    return first_passing(count, table, names, ids, [&](dataset& block) {
        return eval_dataset_post(database, *post, select_one, block);
    });
}

}  // namespace vor::db::sql
