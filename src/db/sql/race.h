// Which of several conditions finds the rows: where city == "x" && day == "2024-02-29".
//
// Conditions that must all hold race: the index of each may hand out 64 rows, then 256, ever more,
// until one has no more. Say there are 200 rows of that day: the other condition looks at these. So
// a chain costs what its strictest condition does, and nobody needs to know beforehand which one
// that is.

#pragma once

#include "db/sql/condition.h"

namespace vor::db::sql {

// How many rows each condition may have in a round: 64, 256, 1024 ... It ends at a sixteenth of the
// table, since a longer race would cost more than finding all rows of each.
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
    // Without asking `fulfilled`, which all of these rows fulfil.
    void keep_by_others(const condition* fulfilled, id_list& ids);

    // The ids between which all its rows lie, where a condition is on a column that counts up from
    // row to row, as the days of orders do. learn: whether one does may be looked up, which takes
    // long. False when none is known to.
    bool find_stretch(bool learn, disk::row_stretch& out) const;

    // Its range on a column; null when there is none.
    const value_range* range_on(const xstring& column) const;
    // Its first range with a single value.
    const value_range* single_value() const;
    const value_range* ordered_by() const override;

    // From now on no rows are needed but the candidates (where.h). They find the rows where that is
    // faster, and change nothing else. Conditions that count rows, as `first 10`, ignore them.
    void look_among(all_of& candidates);
    // Its rows among the candidates if these are at most so many; else false, and soon.
    bool find_candidates(id_list& out, u64 most);

private:
    bool one_round(id_list& out, u64 most);

    const tab& table;
    adt::vector<condition_ptr> parts;
    bool is_chain = false;  // of several, even if they became one range: its rows come by their ids
    all_of* candidates = nullptr;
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
    u64 asked = 0;         // so many of them,
    id_list found_before;  // and their rows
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
