#include "db/sql/join_partners.h"

#include <algorithm>

#include "db/partner_search.h"
#include "db/sql/evaluators.h"
#include "db/sql/first_passing.h"
#include "db/sql/literals.h"
#include "db/sql/top_rows.h"
#include "db/sql/wanted_keys.h"
#include "util/refuse.h"

namespace vor::db::sql {

namespace {

const node& key_of(const node& clause) {
    return *child(clause, r_field_name);
}

const node& their_key(const node& clause) {
    return next(key_of(clause), r_field_name);
}

// Whether the join will ask the index of the other table, if so many rows look for partners. It can
// still turn out that the index doesn't know them.
bool may_ask_index(const disk::db& database, const node& clause, u64 rows) {
    const node& select_one = *child(clause, r_select_one);
    const node* from = child(select_one, r_table_name);
    const tab* table = from ? database.tab_of(fot_name(*from)) : nullptr;
    return table && !child(select_one, r_dataset_post) && wanted_keys::are_few(rows, *table);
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
    if (ids.size <= count || !decide() || may_ask_index(database, *first, ids.size)) return true;
    disk::name_list key;
    key.push_back(fot_name(key_of(*first)));
    if (std::find(shown.begin(), shown.end(), key[0]) == shown.end()) return true;
    disk::val_info type;
    if (!table.vi_of(key[0], type)) return false;

    // As a rule most rows have a partner, so that a few of them are enough.
    id_list few;
    few.resize(std::min(ids.size, 2 * count + 10));
    std::copy_n(ids.data, few.size, few.data);
    if (may_ask_index(database, *first, few.size)) {
        dataset keys;
        keys.names = key;
        if (!table.select_from_id(key, few, keys) || !read(database, *first, outer, &keys))
            return false;
        if (!complete) {
            if (!keep_first_of(few, table, key, type)) return false;
            if (few.size == count) {
                ids.swap(few);
                return true;
            }
            read_for = nullptr;
        }
    }
    return read(database, *first, outer, nullptr) && keep_first_of(ids, table, key, type);
}

bool join_partners::keep_first_of(id_list& ids, const tab& table, const disk::name_list& key,
                                  disk::val_info type) const {
    u64 theirs;
    if (!find_column(rows, their_key(*first), theirs)) return false;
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
    return read(database, clause, outer, &out) && find_column(out, key_of(clause), mine) &&
           find_column(rows, their_key(clause), theirs) &&
           (out.join_h(mine, theirs, rows) || unreadable_key());
}

bool join_partners::read(disk::db& database, const node& clause, const row_scope* outer,
                         const dataset* set) {
    if (read_for == &clause) return true;
    read_for = &clause;
    complete = true;
    const node& select_one = *child(clause, r_select_one);
    const u64 mine = set ? column_of(*set, key_of(clause)) : dataset::npos;
    if (mine == dataset::npos) return eval_select_one(database, select_one, rows, outer);
    const wanted_keys wanted(*set, mine);
    return eval_partners(database, select_one, their_key(clause), wanted, rows, complete, outer);
}

}  // namespace vor::db::sql
