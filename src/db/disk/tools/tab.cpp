// The parts of tab.h that statements don't use.

#include <mutex>

#include "db/disk/large_change.h"
#include "db/disk/tab.h"
#include "db/disk/tab_fd.h"

namespace vor::db::disk {

bool tab::select(const name_list& names, const xstring& column, op_type op, const val& a,
                 const val& b, dataset& out) const {
    id_list ids;
    return find_id(column, op, a, b, ids) && select_from_id(names, ids, out);
}

bool tab::insert_into(const name_list& names, const adt::vector<val>& values) {
    row_target to;
    if (!resolve(names, to) || values.size != to.size) return false;
    return to.size == 0 || insert_rows(to, values) == 1;
}

bool tab::update(const name_list& names, const adt::vector<val>& values, const id_list& ids) {
    adt::vector<dataset::col> columns_of_one;
    for (const val& v : values) {
        columns_of_one.push_back({});
        columns_of_one[columns_of_one.size - 1].add(dataset::no_row, v);
    }
    return update(names, columns_of_one, ids);
}

bool tab::truncate() {
    const std::shared_lock using_database(owner.lock);
    const std::unique_lock alone(lock);
    return can_be_used() && large_change(*this).run();
}

void tab::id_sym_diff(id_list& a, id_list& b, id_list& out, bool sorted) {
    if (a.size == 0 || b.size == 0) return id_or(a, b, out, sorted);
    id_list only_a, only_b;
    id_complement(a, b, only_a, sorted);
    id_complement(b, a, only_b, true);
    id_or(only_a, only_b, out, true);
}

void tab::cache(const xstring& name, float ratio) {
    tab_fd* column = column_at(name);
    if (!column) return;
    const std::unique_lock hold(column->lock);
    column->field->cache(ratio);
}

// Without its columns, the table takes no changes: a new column could have the name of one that is
// still in the catalogue.
void tab::clear() {
    const std::unique_lock hold(lock);
    if (columns.count == 0) return;
    settle();
    complete = false;
    columns.clear();
}

}  // namespace vor::db::disk
