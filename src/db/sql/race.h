// Which of several conditions finds the rows.
//
// Conditions that must all hold race: the indexes hand out ever more of their rows, until one has
// no more. The others look at these few. So a chain costs what its strictest condition does, and
// nobody needs to know beforehand which one that is. Where only the first rows of an order are
// asked for, a walk in that order races along: it wins when enough of the rows on its way fulfil
// the conditions.

#pragma once

#include "db/sql/condition.h"
#include "db/sql/evaluators.h"
#include "util/threshold.h"

namespace vor::db::sql {

extern util::threshold first_round;

// a == 1 && b == 2
class all_of final : public condition {
public:
    explicit all_of(const tab& table) : table(table) {}

    void add(condition_ptr next);
    bool is_empty() const { return parts.size == 0; }

    // Finds the rows now, in place of its conditions. Answers whether there are any.
    bool settle();

    bool find(id_list& out, u64 most = everything) override;
    void keep(id_list& ids) override { keep_but(nullptr, ids); }
    bool looks_at_rows() const override;

    // Among its rows are the first ones wanted; in the order of find().
    void find_first(const first_wanted& first, id_list& out);

private:
    void keep_but(const condition* known, id_list& ids);
    bool race(id_list& out, u64 most);
    bool walk(const first_wanted& first, id_list& out, u64 most);
    bool are_before(const id_list& last, const first_wanted& first, const id_list& ids) const;

    const tab& table;
    adt::vector<condition_ptr> parts;
    bool is_chain = false;  // of more than one: its rows come in the order of their ids
};

// a == 1 || b == 2
class any_of final : public condition {
public:
    explicit any_of(const tab& table) : table(table) {}

    void add(condition_ptr next) { parts.push_back(std::move(next)); }

    bool find(id_list& out, u64 most) override;
    void keep(id_list& ids) override;
    bool looks_at_rows() const override;

private:
    const tab& table;
    adt::vector<condition_ptr> parts;
};

// Combines what two lists hold, then what another two do, then four with four: thousands of them
// would copy a single list too often.
class united_ids {
public:
    void add(id_list&& found);
    id_list take();

private:
    void combine_last();

    adt::vector<id_list> lists;
    u64 count = 0;
};

}  // namespace vor::db::sql
