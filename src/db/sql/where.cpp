// The where clause: && and || between conditions, as far as their order matters.
//
// Once a condition leaves no rows, later conditions aren't looked at: what is wrong with them
// doesn't matter then. So each is first read ahead, silently. One that can't be, because something
// is wrong with it or it needs a select to run, waits until those before it have found their rows.

#include "db/sql/where.h"

#include "db/sql/order_walk.h"
#include "db/sql/read_condition.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

util::threshold tried_for_one{"rows tried in the time of one that an index finds", 8, 1};

// Returns whether no row is missing.
bool find_rows(const tab& table, all_of& conditions, all_of* candidates, const top_n& top,
               id_list& out) {
    if (candidates) conditions.look_among(*candidates);
    if (top.count == condition::everything) {
        conditions.find(out);
        if (candidates && !conditions.looks_at_rows()) keep_in_order(*candidates, out);
        return true;
    }
    if (conditions.find_candidates(out, top.count / tried_for_one)) return true;
    // select * from t inner on a > 5 order by a asc first 10: the walk begins after 5.
    const value_range* way =
        candidates && !conditions.size() ? candidates->range_on(top.by) : nullptr;
    if (way) conditions.add(std::make_unique<value_range>(*way));
    return order_walk(table, conditions, top).find(out);
}

using chain_ptr = std::unique_ptr<all_of>;

class clause {
public:
    clause(disk::db& database, const tab& table, const row_scope* outer)
        : table(table), reader{database, table, outer} {}

    // Null when it is refused or, with ahead, when something in it has to wait.
    chain_ptr read(const node& where_cond, bool ahead = false) const {
        const node& chains = *where_cond.first();
        if (chains.single()) return read_chain(*chains.first(), ahead);
        auto any = std::make_unique<any_of>(table);
        for (const node& part : children(chains)) {
            if (part.type != r_where_and_expr) continue;
            chain_ptr chain = read_chain(part, ahead);
            if (!chain) return nullptr;
            any->add(std::move(chain));
        }
        auto out = std::make_unique<all_of>(table);
        out->add(std::move(any));
        return out;
    }

private:
    chain_ptr read_chain(const node& chain, bool ahead) const {
        auto out = std::make_unique<all_of>(table);
        for (const node& part : children(chain)) {
            if (part.type != r_where_pri_expr || add(part, true, *out)) continue;
            if (ahead) return nullptr;
            if (out->size() && !out->settle()) break;
            if (!add(part, false, *out)) return nullptr;
        }
        return out;
    }

    bool add(const node& part, bool ahead, all_of& to) const {
        if (const node* inner = child(part, r_where_cond)) {
            const chain_ptr chain = read(*inner, ahead);
            if (!chain) return false;
            to.add(std::move(*chain));
            return true;
        }
        condition_ptr next = ahead ? reader.read_ahead(part) : reader.read(part);
        if (!next) return false;
        to.add(std::move(next));
        return true;
    }

    const tab& table;
    const condition_reader reader;
};

}  // namespace

bool select_where(disk::db& database, const tab& table, const node& where, id_list& out,
                  const row_scope* outer, all_of* candidates, const top_n& top, bool* got_all) {
    const node* condition = child(where, r_where_cond);
    const chain_ptr conditions = condition ? clause(database, table, outer).read(*condition)
                                           : std::make_unique<all_of>(table);
    if (!conditions) return false;
    const bool are_all = find_rows(table, *conditions, candidates, top, out);
    if (got_all) *got_all = are_all;
    return true;
}

chain_ptr read_ahead(disk::db& database, const tab& table, const node& where_cond) {
    return clause(database, table, nullptr).read(where_cond, true);
}

}  // namespace vor::db::sql
