// The where clause: && and || between conditions, as far as their order matters.
//
// No condition is looked at behind one that leaves no row: what is wrong with it doesn't matter
// then. So each is read ahead, in silence. One that can't be, because something is wrong with it or
// a select has to run for it, waits until those in front of it have found their rows.

#include "db/sql/where.h"

#include "db/sql/order_walk.h"
#include "db/sql/read_condition.h"
#include "util/threshold.h"

namespace vor::db::sql {

namespace {

util::threshold tried_for_one{"rows tried in the time of one that an index finds", 8, 1};

void find_rows(const tab& table, all_of& conditions, first_wanted* first, all_of* also,
               id_list& out) {
    if (also) conditions.narrow_by(*also);
    if (!first || first->count == condition::everything) {
        conditions.find(out);
        if (also && !conditions.looks_at_rows()) keep_in_order(*also, out);  // not narrowed by it
        return;
    }
    if (conditions.find_narrowed(out, first->count / tried_for_one)) return;
    // The walk begins where the rows do that are needed.
    const value_range* way = also && !conditions.size() ? also->range_on(first->by) : nullptr;
    if (way) conditions.add(std::make_unique<value_range>(*way));
    order_walk(table, conditions, *first).find(out);
}

using chain_ptr = std::unique_ptr<all_of>;

class clause {
public:
    clause(disk::db& database, const tab& table, const row_scope* outer)
        : table(table), reader{database, table, outer} {}

    // Null when it is refused; ahead, also when something in it has to wait.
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
        auto known = std::make_unique<all_of>(table);
        for (const node& part : children(chain)) {
            if (part.type != r_where_pri_expr || add(part, true, *known)) continue;
            if (ahead) return nullptr;
            if (known->size() && !known->settle()) break;
            if (!add(part, false, *known)) return nullptr;
        }
        return known;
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
                  const row_scope* outer, first_wanted* first, all_of* also) {
    const node* condition = child(where, r_where_cond);
    const chain_ptr conditions = condition ? clause(database, table, outer).read(*condition)
                                           : std::make_unique<all_of>(table);
    if (!conditions) return false;
    find_rows(table, *conditions, first, also, out);
    return true;
}

chain_ptr read_ahead(disk::db& database, const tab& table, const node& where_cond) {
    return clause(database, table, nullptr).read(where_cond, true);
}

}  // namespace vor::db::sql
