// The where clause: && and || between conditions, as far as their order matters.
//
// No condition is looked at behind one that leaves no row: what is wrong with it doesn't matter
// then. So each is read ahead, in silence. One that can't be, because something is wrong with it or
// a select has to run for it, waits until those in front of it have found their rows.

#include "db/sql/evaluators.h"
#include "db/sql/order_walk.h"
#include "db/sql/read_condition.h"

namespace vor::db::sql {

namespace {

void find_rows(const tab& table, all_of& conditions, first_wanted* first, condition* also,
               id_list& out) {
    if (first && first->count != condition::everything)
        return order_walk(table, conditions, *first).find(out);
    also ? conditions.find_within(*also, out) : void(conditions.find(out));
}

class clause {
public:
    clause(disk::db& database, const tab& table, const row_scope* outer)
        : table(table), reader{database, table, outer} {}

    // As select_where.
    bool find(const node& where_cond, first_wanted* first, condition* also, id_list& out) {
        const node& chains = *where_cond.first();
        if (chains.single()) return find_all(*chains.first(), first, also, out);
        united_ids any;
        for (const node& chain : children(chains)) {
            if (chain.type != r_where_and_expr) continue;
            id_list found;
            if (!find_all(chain, nullptr, nullptr, found)) return false;
            any.add(std::move(found));
        }
        out = any.take();
        if (also) keep_in_order(*also, out);
        return true;
    }

private:
    bool find_all(const node& chain, first_wanted* first, condition* also, id_list& out) {
        if (const node* inner = chain.single() ? child(*chain.first(), r_where_cond) : nullptr)
            return find(*inner, first, also, out);
        all_of known(table);
        for (const node& part : children(chain)) {
            if (part.type != r_where_pri_expr) continue;
            condition_ptr next = reader.read_ahead(part);
            if (!next) {
                if (known.size() && !known.settle()) return true;
                next = read_now(part);
            }
            if (!next) return false;
            known.add(std::move(next));
        }
        find_rows(table, known, first, also, out);
        return true;
    }

    condition_ptr read_now(const node& part) {
        const node* inner = child(part, r_where_cond);
        if (!inner) return reader.read(part);
        id_list found;
        return find(*inner, nullptr, nullptr, found) ? std::make_unique<row_list>(std::move(found))
                                                     : nullptr;
    }

    const tab& table;
    const condition_reader reader;
};

}  // namespace

bool select_where(disk::db& database, const tab& table, const node& where, id_list& out,
                  const row_scope* outer, first_wanted* first, condition* also) {
    if (const node* condition = child(where, r_where_cond))
        return clause(database, table, outer).find(*condition, first, also, out);
    all_of no_condition(table);
    find_rows(table, no_condition, first, also, out);
    return true;
}

}  // namespace vor::db::sql
