// Which of several conditions finds the rows.
//
// Conditions that must all hold race: the indexes hand out ever more of their rows, until one has
// no more. The others look at these few. So a chain costs what its strictest condition does, and
// nobody needs to know beforehand which one that is.

#pragma once

#include "db/sql/condition.h"

namespace vor::db::sql {

// How many rows each condition may have in a round. A race of many rounds costs more than what all
// of them would have found: it ends at a part of the table.
struct race_rounds {
    explicit race_rounds(const tab& table);

    explicit operator bool() const { return rows < end; }
    void next() { rows *= 4; }

    u64 rows;
    const u64 end;
};

// a == 1 && b == 2; all rows when there is no condition
class all_of final : public condition {
public:
    explicit all_of(const tab& table) : table(table) {}

    void add(condition_ptr next);
    void add(all_of&& others);
    u64 size() const { return parts.size; }

    // Finds the rows now, in place of its conditions. Answers whether there are any.
    bool settle();

    bool find(id_list& out, u64 most = everything) override;
    bool looks_at_rows() const override;
    bool uses_index() const override;
    void keep(id_list& ids) override { keep_by_others(nullptr, ids); }
    // The same for rows that are known to fulfil one of them.
    void keep_by_others(const condition* fulfilled, id_list& ids);

    // Narrows the ids between which all its rows lie, as far as the order of a column's values
    // tells them. learn: columns are looked at for it. False when nothing tells.
    bool find_stretch(bool learn, disk::row_stretch& out) const;

    // Its range on a column; null when there is none.
    const value_range* range_on(const xstring& column) const;
    // Its first range with a single value.
    const value_range* single_value() const;
    const value_range* ordered_by() const override;

    // One more condition, which leaves the rows in their order. Those that don't fulfil it aren't
    // needed: they are missing where it finds few rows sooner than the others do.
    void narrow_by(all_of& by);
    // Its rows if that one finds at most so many; else false, and soon.
    bool find_narrowed(id_list& out, u64 most);

private:
    bool one_round(id_list& out, u64 most);

    const tab& table;
    adt::vector<condition_ptr> parts;
    bool is_chain = false;   // of several, joined or not: its rows come in the order of their ids
    all_of* also = nullptr;  // narrow_by
};

// a == 1 || b == 2
class any_of final : public condition {
public:
    explicit any_of(const tab& table) : table(table) {}

    void add(condition_ptr next) { parts.push_back(std::move(next)); }

    bool find(id_list& out, u64 most) override;
    void keep(id_list& ids) override;
    bool looks_at_rows() const override;
    const value_range* ordered_by() const override;

private:
    const tab& table;
    adt::vector<condition_ptr> parts;
    // When one of them had too many rows, those in front aren't asked again: in deep parentheses
    // each level would double the work.
    u64 asked = 0;
    id_list known;
};

// Leaves those of the rows that fulfil the condition, in the order they have.
void keep_in_order(condition& wanted, id_list& ids);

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
