#include "db/sql/join_partners.h"

#include <algorithm>

#include "db/sql/evaluators.h"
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

const node& select_of(const node& clause) {
    return *child(clause, r_select_one);
}

bool unreadable_key() {
    return util::refuse("a text that is no date or time.\n");
}

}  // namespace

join_partners::join_partners(disk::db& database, const node& select, const row_scope* outer)
    : database(database), outer(outer) {
    const node& select_one = *select.first();
    if (child(select_one, r_dataset_post) || child(select_one, r_into_expr)) return;
    const node* behind = select_one.next();
    while (behind != select.next() && behind->type == r_igs) behind = behind->next();
    if (behind == select.next() || behind->type != r_expand_h) return;
    count = first_behind(select, *behind);
    if (count && !is_random(*behind)) first = behind;
}

row_test* join_partners::test(const tab& table, const disk::name_list& shown) {
    columns.push_back(fot_name(key_of(*first)));
    const bool is_shown = std::find(shown.begin(), shown.end(), columns[0]) != shown.end();
    return is_shown && table.vi_of(columns[0], mine) ? this : nullptr;
}

bool join_partners::pass(dataset& keys) {
    dataset some;
    if (!all) {
        bool complete;
        const wanted_keys wanted(keys, 0, sought);
        sought += keys.rows();
        if (!eval_partners(database, select_of(*first), their_key(*first), wanted, some, complete,
                           outer))
            return false;
        if (complete) all.emplace(std::move(some));
    }
    const dataset& partners = all ? *all : some;
    u64 column;
    if (!find_column(partners, their_key(*first), column)) return false;
    theirs = partners.kind(column);
    std::optional<disk::partner_search> among_some;
    auto& search = all ? among_all : among_some;
    if (!search) search.emplace(partners, column, mine);
    adt::vector<u64> found;
    if (!search->find(keys, 0, found)) return unreadable_key();
    u64 kept = 0;
    for (u64 i = 0; i < found.size; ++i)
        if (found[i] != dataset::npos) keys.row_at(kept++) = keys.row_at(i);
    keys.first_k(kept);
    return true;
}

bool join_partners::join(const node& clause, dataset& out) {
    dataset some;
    const bool is_read = &clause == first && all;
    const dataset& partners = is_read ? *all : some;
    const u64 key = column_of(out, key_of(clause));
    bool complete;
    if (!is_read &&
        !(key == dataset::npos ? eval_select_one(database, select_of(clause), some, outer)
                               : eval_partners(database, select_of(clause), their_key(clause),
                                               wanted_keys(out, key), some, complete, outer)))
        return false;
    u64 mine_at, theirs_at;
    return find_column(out, key_of(clause), mine_at) &&
           find_column(partners, their_key(clause), theirs_at) &&
           (out.join_h(mine_at, theirs_at, partners) || unreadable_key());
}

}  // namespace vor::db::sql
