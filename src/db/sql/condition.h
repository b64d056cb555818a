// A condition of a where clause, with the values that it compares with: a > 5. There are two ways
// to its rows: find() gets them from the index, keep() tests rows that another condition found.
// race.h chooses.
//
// A new kind of condition is a class here and a line in read_condition.cpp.

#pragma once

#include <memory>

#include "db/disk/tab.h"

namespace vor::db::sql {

using disk::id_list;
using disk::tab;
using disk::val;
using disk::xstring;

class value_range;

class condition {
public:
    static constexpr u64 everything = ~u64{0};

    virtual ~condition() = default;

    // Finds the ids of its rows, in the order that this condition alone gives them: by value for a
    // range of values or one end of them (a max 3), otherwise ascending. Returns false, and
    // quickly, when there may be more than `most`; out is then unusable.
    virtual bool find(id_list& out, u64 most) = 0;

    // Keeps only the rows that fulfil it. ids must be ascending. The default calls find() for all
    // that do; a class that uses it must return false from looks_at_rows().
    virtual void keep(id_list& ids);

    // Whether keep() looks only at the given rows: the fewer they are, the faster it is.
    virtual bool looks_at_rows() const { return true; }

    // Whether find() is faster for few rows. False: it reads whole columns, as a != 1 does.
    virtual bool uses_index() const { return true; }

    virtual value_range* as_range() { return nullptr; }

    // The range by whose values find() orders its rows: a > 5 orders them by a. Null: by id. Also
    // null for "a max 3", which orders by value but is no range: since it doesn't look at rows, it
    // always finds them itself.
    virtual const value_range* ordered_by() const { return nullptr; }
};

using condition_ptr = std::unique_ptr<condition>;

// Compares the cells of a column.
class comparison : public condition {
public:
    // negated: all rows but those that match, as for a != 1 and a not in (1, 2).
    comparison(const tab& table, const xstring& column, bool negated = false)
        : table(table), column(column), negated(negated) {}

    bool find(id_list& out, u64 most) final;
    void keep(id_list& ids) final;
    bool uses_index() const override { return !negated; }

protected:
    // Both ignore `negated`.
    virtual bool find_matching(id_list& out, u64 most) const = 0;
    virtual bool matches(const val& cell) const = 0;

    const tab& table;
    const xstring column;

private:
    bool matches_many(const id_list& ids) const;
    bool keep_by_cells(id_list& ids) const;

    const bool negated;
};

// a > 5, a == 5, 5 < a < 9
class value_range final : public comparison {
public:
    value_range(const tab& table, const xstring& column, const disk::bounds<val>& wanted);

    value_range* as_range() override { return this; }
    const value_range* ordered_by() const override { return this; }
    bool is_on(const xstring& name) const { return column == name; }
    // a == 5: its rows come in the order of their ids.
    bool has_one_value() const { return !lo.is_null() && !hi.is_null() && !adt::key_less(lo, hi); }

    // The ids between which all its rows lie, if the values ascend with the ids: tab::find_stretch.
    bool find_stretch(bool learn, disk::row_stretch& out) const {
        return table.find_stretch(column, within(), learn, out);
    }
    // For a == 5: only rows with these ids are needed. find() may return others, too.
    void stay_between(const disk::row_stretch& ids) { rows = ids; }

    // The first or last of its rows, ascending by value: tab::find_few.
    bool find_few(disk::portion wanted, id_list& out) const;

    // Narrows it to what both ranges have in common. Returns false, without a change, when the
    // other is on another column.
    bool intersect(const value_range& other);

    // Puts ascending ids into the order of find().
    void put_in_order(id_list& ids) const;

private:
    bool find_matching(id_list& out, u64 most) const override;
    bool matches(const val& cell) const override;
    disk::bounds<val> within() const;

    val lo, hi;  // NULL: no limit on that side
    bool above_lo;
    bool below_hi;
    disk::row_stretch rows;
};

// Sorts ascending and removes duplicates.
void sort_values(adt::vector<val>& values);

// a in (1, 2), a != 1
class value_list final : public comparison {
public:
    // values: sorted by sort_values, and of the column's type.
    value_list(const tab& table, const xstring& column, adt::vector<val>&& values, bool negated)
        : comparison(table, column, negated), values(std::move(values)) {}

private:
    bool find_matching(id_list& out, u64 most) const override;
    bool matches(const val& cell) const override;

    const adt::vector<val> values;
};

// a in (select b from u), with columns of the same type. Rows are tested by the index of b.
class value_of_column final : public comparison {
public:
    value_of_column(const tab& table, const xstring& column, const tab& other,
                    const xstring& theirs, bool negated)
        : comparison(table, column, negated), other(other), theirs(theirs) {}

    bool uses_index() const override { return false; }

private:
    bool find_matching(id_list& out, u64 most) const override;
    bool matches(const val& cell) const override;

    const tab& other;
    const xstring theirs;
};

// first 10, range 5 8, a max 3
class numbered final : public condition {
public:
    // op (op_type.h): max_k or min_k of a column, or range of the table, with an empty column.
    numbered(const tab& table, const xstring& column, disk::op_type op, u64 a, u64 b)
        : table(table), column(column), op(op), a(a), b(b) {}

    bool find(id_list& out, u64 most) override;
    bool looks_at_rows() const override { return false; }

private:
    const tab& table;
    const xstring column;
    const disk::op_type op;
    const u64 a, b;
};

// Rows given by their ids.
class row_list : public condition {
public:
    explicit row_list(id_list&& found);

    bool find(id_list& out, u64 most) override;
    void keep(id_list& of) override;

protected:
    id_list ids;
};

// __id == 5: perhaps there is no such row.
class row_numbers final : public row_list {
public:
    row_numbers(const tab& table, id_list&& ids) : row_list(std::move(ids)), table(table) {}

    bool find(id_list& out, u64 most) override;

private:
    const tab& table;
};

}  // namespace vor::db::sql
