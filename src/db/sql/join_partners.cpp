#include "db/sql/join_partners.h"

#include <algorithm>

#include "db/partner_search.h"
#include "db/sql/evaluators.h"
#include "db/sql/first_passing.h"
#include "db/sql/literals.h"
#include "db/sql/top_rows.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

const node& key_of(const node& clause) {
    return *child(clause, r_field_name);
}

const node& their_key(const node& clause) {
    return next(key_of(clause), r_field_name);
}

bool unreadable_key() {
    return util::refuse("a text that is no date or time.\n");
}

}  // namespace

join_partners::join_partners(const node& select) {
    const node& select_one = *select.first();
    if (child(select_one, r_dataset_post) || child(select_one, r_into_expr)) return;
    const node* behind = select_one.next();
    while (behind != select.next() && behind->type == r_igs) behind = behind->next();
    if (behind == select.next() || behind->type != r_expand_h) return;
    first = behind;
    count = first_behind(select, *first);
}

bool join_partners::keep_first(disk::db& database, const tab& table, const disk::name_list& shown,
                               id_list& ids, const row_scope* outer) {
    if (ids.size <= count || !decide()) return true;
    disk::name_list key;
    key.push_back(fot_name(key_of(*first)));
    if (std::find(shown.begin(), shown.end(), key[0]) == shown.end()) return true;
    disk::val_info type;
    u64 theirs;
    if (!table.vi_of(key[0], type) || !read(database, *first, outer) ||
        !find_column(rows, their_key(*first), theirs))
        return false;
    const disk::partner_search search(rows, theirs, type);
    adt::vector<u64> found;
    return first_passing(count, table, key, ids, [&](dataset& block) {
        if (!search.find(block, 0, found)) return unreadable_key();
        u64 kept = 0;
        for (u64 i = 0; i < found.size; ++i)
            if (found[i] != dataset::npos) block.row_at(kept++) = block.row_at(i);
        block.first_k(kept);
        return true;
    });
}

bool join_partners::join(disk::db& database, const node& clause, dataset& out,
                         const row_scope* outer) {
    u64 mine, theirs;
    return read(database, clause, outer) && find_column(out, key_of(clause), mine) &&
           find_column(rows, their_key(clause), theirs) &&
           (out.join_h(mine, theirs, rows) || unreadable_key());
}

bool join_partners::read(disk::db& database, const node& clause, const row_scope* outer) {
    if (read_for == &clause) return true;
    read_for = &clause;
    return eval_select_one(database, *child(clause, r_select_one), rows, outer);
}

}  // namespace vor::db::sql
