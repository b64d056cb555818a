#include "db/sql/top_rows.h"

#include <algorithm>

#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/val_sort.h"

namespace vor::db::sql {

using disk::id_list;
using disk::val;

namespace {

// The k of "first k", "nth k" and "range i k"; 0 for every other part of a select.
u64 first_of(const node& part) {
    const node* range = part.type == r_dataset_post ? part.first()->first() : nullptr;
    const bool has_end = range && range->type == r_line_range_expr && *range->start != 'l';
    return has_end ? places_of(*range, ~u64{0}).to : 0;
}

}  // namespace

u64 first_behind(const node& select, const node& part) {
    const node* before = nullptr;
    for (const node& next : children(select)) {
        if (next.type == r_igs) continue;
        if (before == &part) return first_of(next);
        before = &next;
    }
    return 0;
}

top_rows::top_rows(const node& select_one, const disk::tab* table) : table(table) {
    const node* post = child(select_one, r_dataset_post);
    if (!table || !post) return;
    order = child(*post, r_order);
    if (!order) {
        count = first_of(*post);
        return;
    }
    if (has_literal(*order, "rand")) return;
    for (const node& part : children(*order)) {
        if (part.type != r_field_name) continue;
        keys.push_back(fot_name(part));
        of_table = of_table && table->is_exists_field(keys[keys.size - 1]);
    }
    descending = has_literal(*order, "desc");
    count = first_behind(select_one, *post);
}

void top_rows::keep(id_list& ids) const {
    if (ids.size <= count) return;
    if (keys.size == 0) {
        ids.size = count;
        return;
    }
    adt::vector<adt::vector<val>> columns;
    columns.resize(keys.size);
    top_rows::columns by;
    for (u64 k = 0; k < keys.size; ++k) {
        table->select_from_id(keys[k], ids, columns[k]);
        by.push_back(&columns[k]);
    }
    const adt::vector<u64> shown = places(by, ids.size);
    for (u64 i = 0; i < count; ++i) ids[i] = ids[shown[i]];
    ids.size = count;
}

adt::vector<u64> top_rows::keys_in(const disk::dataset& result) const {
    adt::vector<u64> columns;
    if (!order || !count) return columns;
    for (const node& part : children(*order)) {
        if (part.type != r_field_name) continue;
        columns.push_back(column_of(result, part));
        if (columns[columns.size - 1] == disk::dataset::npos) return {};
    }
    return columns;
}

// Of a block of rows and the best before them the best stay, in small memory that is used again.
adt::vector<u64> top_rows::places(const columns& by, u64 rows) const {
    const u64 most = count + std::max<u64>(count, 4096);
    adt::vector<u64> best;
    adt::vector<const val*> cells;
    for (u64 at = 0; at < rows;) {
        for (; at < rows && best.size < most; ++at) best.push_back(at);
        cells.size = 0;
        for (const u64 row : best)
            for (const adt::vector<val>* key : by) cells.push_back(&(*key)[row]);
        adt::vector<u64> first = disk::sorted(cells, best.size, descending, count);
        std::sort(first.begin(), first.end());
        for (u64 i = 0; i < first.size; ++i) best[i] = best[first[i]];
        best.size = first.size;
    }
    return best;
}

}  // namespace vor::db::sql
