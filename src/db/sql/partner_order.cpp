#include "db/sql/partner_order.h"

#include <algorithm>

namespace vor::db::sql {

namespace {

value_list rows_with(const result_columns::column& key, const adt::vector<val>& values) {
    adt::vector<val> sorted = values;
    sort_values(sorted);
    return {*key.table, key.stored, std::move(sorted), false};
}

}  // namespace

bool partner_order::is_usable() const {
    const auto& [mine, theirs] = keys;
    return mine.table && mine.source == 0 && theirs.table && by.table &&
           mine.type() == theirs.type();
}

bool partner_order::find(disk::portion partners, id_list& out) const {
    const u64 many = by.table->rows() / 4;
    for (u64 most = 2 * partners.most; most < many; most *= 4) {
        id_list first;
        adt::vector<val> values;
        by.table->find_few(by.stored, {}, {most, partners.from_end}, first);
        if (!by.table->select_from_id(by.stored, first, values)) return false;
        if (partners.from_end) {
            std::reverse(first.begin(), first.end());
            std::reverse(values.begin(), values.end());
        }
        // Takes all partners of the same year as the last one: any of their rows may come next.
        u64 count = partners.most;
        while (count < first.size && adt::order<val>::cmp(values[count - 1], values[count]) == 0)
            ++count;
        if (count >= first.size) continue;
        first.size = count;
        return find_rows(first, out);
    }
    return false;
}

// False, too, when other partners have the same keys: a row could belong to one of those.
bool partner_order::find_rows(const id_list& partners, id_list& out) const {
    const auto& [mine, theirs] = keys;
    adt::vector<val> values;
    id_list same;
    return theirs.table->select_from_id(theirs.stored, partners, values) &&
           rows_with(theirs, values).find(same, partners.size + 1) && same.size == partners.size &&
           rows_with(mine, values).find(out, mine.table->rows() / 4);
}

}  // namespace vor::db::sql
