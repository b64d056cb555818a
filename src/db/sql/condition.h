// A condition of a where clause whose operands are known. There are two ways to its rows: the index
// hands them out, and of rows that others found it tells which ones it leaves. race.h chooses.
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

    // The ids of its rows, in the order that the condition alone gives them: by value where it is
    // about a stretch of values or one end of them (a max 3), else ascending. False, and soon, when
    // there may be more than most; out is of no use then.
    virtual bool find(id_list& out, u64 most) = 0;

    // Leaves those of the rows that fulfil it. Their ids must ascend. This one finds all that do:
    // looks_at_rows() is false in a class that leaves it so.
    virtual void keep(id_list& ids);

    // Whether keep() takes the longer the more rows it gets, and no longer than that.
    virtual bool looks_at_rows() const { return true; }

    // Whether few rows are found sooner than many. False: it reads whole columns, as a != 1 does.
    virtual bool finds_few() const { return true; }

    virtual value_range* as_range() { return nullptr; }

    // The range whose values order its rows; null when their ids do. "a max 3" is no range and has
    // them by value, too: it doesn't look at rows, so that it always finds them itself.
    virtual const value_range* ordered_by() const { return nullptr; }
};

using condition_ptr = std::unique_ptr<condition>;

// One that compares the cells of a column.
class comparison : public condition {
public:
    // others: all rows but those that it names.
    comparison(const tab& table, const xstring& column, bool others = false)
        : table(table), column(column), others(others) {}

    bool find(id_list& out, u64 most) final;
    void keep(id_list& ids) final;
    bool finds_few() const override { return !others; }

protected:
    // Both without regard to others.
    virtual bool find_named(id_list& out, u64 most) const = 0;
    virtual bool names(const val& cell) const = 0;

    const tab& table;
    const xstring column;

private:
    bool names_many(const id_list& ids) const;
    bool keep_by_cells(id_list& ids) const;

    const bool others;
};

// a > 5, a == 5, 5 < a < 9
class value_range final : public comparison {
public:
    value_range(const tab& table, const xstring& column, const disk::bounds<val>& wanted);

    value_range* as_range() override { return this; }
    const value_range* ordered_by() const override { return this; }
    bool is_on(const xstring& name) const { return column == name; }
    // Then their ids order its rows.
    bool has_one_value() const { return !lo.is_null() && !hi.is_null() && !adt::key_less(lo, hi); }

    // Between which ids all its rows lie, where the values ascend with them: tab::find_stretch.
    bool find_stretch(bool learn, disk::row_stretch& out) const {
        return table.find_stretch(column, within(), learn, out);
    }
    // Of the rows with a single value it finds only these.
    void stay_between(const disk::row_stretch& ids) { rows = ids; }

    // The first or last of its rows, ascending by value: tab::find_few.
    bool find_few(disk::portion wanted, id_list& out) const;

    // Narrows it to what the other one takes as well. False, without a change, when that is about
    // another column.
    bool join(const value_range& other);

    // From ascending ids to the order of find().
    void put_in_order(id_list& ids) const;

private:
    bool find_named(id_list& out, u64 most) const override;
    bool names(const val& cell) const override;
    disk::bounds<val> within() const;

    val lo, hi;  // NULL: open to that side
    bool above_lo;
    bool below_hi;
    disk::row_stretch rows;
};

// Ascending, each once.
void sort_values(adt::vector<val>& values);

// a in (1, 2), a != 1
class value_list final : public comparison {
public:
    // The values are sorted so and of the column's type.
    value_list(const tab& table, const xstring& column, adt::vector<val>&& values, bool others)
        : comparison(table, column, others), values(std::move(values)) {}

private:
    bool find_named(id_list& out, u64 most) const override;
    bool names(const val& cell) const override;

    const adt::vector<val> values;
};

// a in (select b from u): the values of a column that has the same type. Its index is asked for
// them when rows are looked at.
class value_of_column final : public comparison {
public:
    value_of_column(const tab& table, const xstring& column, const tab& other,
                    const xstring& theirs, bool others)
        : comparison(table, column, others), other(other), theirs(theirs) {}

    bool finds_few() const override { return false; }

private:
    bool find_named(id_list& out, u64 most) const override;
    bool names(const val& cell) const override;

    const tab& other;
    const xstring theirs;
};

// first 10, range 5 8, a max 3
class numbered final : public condition {
public:
    // max_k or min_k of a column, or a range of the table, which has none (op_type.h).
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

// Rows that are known by their ids.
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
