// Chooses which of several conditions finds the rows: where city == "x" && day == "2024-02-29".
//
// Conditions that must all hold race: the index of each may return 64 rows, then 256, and so on,
// until one has no more. If 200 rows have that day, the other condition only tests these. So a
// chain costs what its most selective condition does, without knowing in advance which one that is.

#pragma once

#include "db/sql/condition.h"

namespace vor::db::sql {

// The most rows a condition may have in a round: 64, 256, 1024 ... The race ends at a sixteenth of
// the table, since a longer one would cost more than finding all rows of each condition.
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

    // Finds the rows now, and keeps them in place of the conditions. Returns whether there are any.
    bool settle();

    bool find(id_list& out, u64 most = everything) override;
    bool looks_at_rows() const override;
    bool uses_index() const override;
    void keep(id_list& ids) override { keep_by_others(nullptr, ids); }
    // The same without testing `fulfilled`, which all of these rows fulfil.
    void keep_by_others(const condition* fulfilled, id_list& ids);

    // The range of ids that holds all its rows, if a condition is on a column whose values ascend
    // from row to row, like order dates. learn: may read a whole column to find out whether they
    // do, which is slow. False when no such column is known.
    bool find_stretch(bool learn, disk::row_stretch& out) const;

    // Its range on a column; null when there is none.
    const value_range* range_on(const xstring& column) const;
    // Its first range with a single value.
    const value_range* single_value() const;
    const value_range* ordered_by() const override;

    // From now on only the candidates (where.h) are needed. They find the rows where that is
    // faster, and change nothing else. Conditions that count rows, like `first 10`, ignore them.
    void look_among(all_of& candidates);
    // Finds its rows among the candidates. False without look_among or, after little work, if there
    // are more than `most` candidates.
    bool find_candidates(id_list& out, u64 most);

private:
    bool one_round(id_list& out, u64 most);

    const tab& table;
    adt::vector<condition_ptr> parts;
    bool is_chain = false;  // had several, even if merged into one range: rows come in id order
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
    // When one part has too many rows, those before it aren't searched again: in nested parentheses
    // each level would double the work.
    u64 asked = 0;         // the number of parts searched
    id_list found_before;  // their rows
};

// Keeps the rows that fulfil the condition, without changing their order.
void keep_in_order(condition& wanted, id_list& ids);

// Merges lists in pairs, then the results in pairs, and so on: merging thousands of lists into a
// single one would copy it too often.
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
