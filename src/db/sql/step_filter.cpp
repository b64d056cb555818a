// inner on a > b    adj on a > _a    all_each on a != _a    all_each on distinct    first 10

#include <algorithm>

#include "db/key_table.h"
#include "db/sql/expr.h"
#include "db/sql/literals.h"
#include "db/sql/narrowing.h"
#include "db/sql/result_columns.h"
#include "db/sql/steps.h"
#include "db/sql/sure_expr.h"
#include "disk_adt/row_set.h"
#include "util/refuse.h"

namespace vor::db::sql {

using disk::val;
using col = dataset::col;

namespace {

enum class verdict { no, yes, failed };

bool is_true(const val& v) {
    if (v.info() == disk::column_type<u8>::info) return u8(v) == 1;
    return u64(val::val_x2u64(v, true)) == 1;
}

// The condition for one row. Columns of another row, if one is given, have a "_" in front.
verdict test(const node& condition, const dataset& set, u64 row, const u64* other = nullptr) {
    const row_scope mine{set, row};
    const row_scope theirs{set, other ? *other : 0, true, &mine};
    const row_source rows{
        .set = &set, .from = row, .to = row + 1, .scope = other ? &theirs : &mine};
    col result;
    if (!eval_expr(condition, rows, result)) return verdict::failed;
    return is_true(result.val_at(0)) ? verdict::yes : verdict::no;
}

bool eval_quietly(const node& condition, const row_source& rows, col& out) {
    const util::muted quiet;
    return eval_expr(condition, rows, out);
}

class inner_filter final : public step {
public:
    using step::step;

    effect does() const override { return effect::filter; }

    bool never_fails(const result_columns& columns) const override {
        return sure_type(condition, columns.types()).is_valid();
    }

    bool narrow(narrowing& to) const override {
        if (!never_fails(to.columns)) return false;
        to.only_where(condition);
        return true;
    }

    // Tests blocks of rows, which takes a quarter of the time, or single rows where that fails.
    bool run(dataset& set, disk::portion) override {
        constexpr u64 block_rows = 1024;
        const bool in_blocks = suits_each(condition);
        adt::vector<u64> kept;
        for (u64 row = 0; row < set.rows();) {
            const u64 from = row, to = std::min(from + block_rows, set.rows());
            const row_source block{.set = &set, .from = from, .to = to, .each = true};
            col results;
            const bool done = in_blocks && eval_quietly(condition, block, results);
            for (; row < to; ++row) {
                const verdict v = !done                                 ? test(condition, set, row)
                                  : is_true(results.val_at(row - from)) ? verdict::yes
                                                                        : verdict::no;
                if (v == verdict::failed) return false;
                if (v == verdict::yes) kept.push_back(row);
            }
        }
        set.keep(kept);
        return true;
    }

private:
    const node& condition = *child(part, r_expr);
};

// adj compares each row with the one before it, whether that stays or not; all_each with every
// earlier row that stays.
class comparing_filter final : public step {
public:
    using step::step;

    bool change_columns(result_columns&) const override { return true; }

    bool run(dataset& set, disk::portion) override {
        const bool is_adjacent = part.type == r_line_adj_expr;
        adt::vector<u64> kept, before;
        for (u64 row = 0; row < set.rows(); ++row) {
            verdict v = verdict::yes;
            for (const u64& other : is_adjacent ? before : kept) {
                v = test(*child(part, r_expr), set, row, &other);
                if (v != verdict::yes) break;
            }
            if (v == verdict::failed) return false;
            if (v == verdict::yes) kept.push_back(row);
            before.resize(1);
            before[0] = row;
        }
        set.keep(kept);
        return true;
    }
};

class distinct_filter final : public step {
public:
    using step::step;

    effect does() const override { return effect::distinct; }
    // A later step that drops one of several equal rows drops all of them.
    bool narrow(narrowing&) const override { return true; }

    // Of equal rows the first stays. Rows with a NULL or NaN equal nothing.
    bool run(dataset& set, disk::portion) override {
        disk::key_table seen(set.cols());
        adt::vector<u64> kept;
        for (u64 i = 0; i < set.rows(); ++i) {
            const dataset::row& row = set.row_at(i);
            const bool repeated = seen.find_or_add(row.values.data, i) != disk::key_table::none;
            if (!repeated || !row.val_all_eq(row)) kept.push_back(i);
        }
        set.keep(kept);
        return true;
    }

    // In an index equal values are adjacent, the first row of each in front, so skipping from value
    // to value finds these rows. Even if all values differ, that is faster than comparing them.
    bool run_by_index(const disk::tab& table, const node& exprs, dataset& out) const override {
        result_columns shown;
        disk::name_list column;
        disk::id_list firsts;
        if (!shown.read(exprs, table, nullptr) || shown.names.size != 1 ||
            !shown.columns[0].table ||
            !table.find_id(shown.columns[0].stored, disk::op_type::one_each, {}, {}, firsts))
            return false;
        disk_adt::sort_ids(firsts);
        column.push_back(shown.columns[0].stored);
        if (!table.select_from_id(column, firsts, out)) return false;
        out.names.swap(shown.names);
        return true;
    }
};

class limit final : public step {
public:
    using step::step;

    effect does() const override { return effect::limit; }
    positions leaves(u64 rows) const override { return positions_of(part, rows); }

    // The first k for "first k", "nth k" and "range i k", the last k for "last k". Steps before a
    // "first 0" run as usual. A limit of 2^56 rows, which no table has, counts as none, so that
    // small multiples of a limit fit in 64 bits.
    disk::portion wants() const override {
        constexpr u64 all = u64{1} << 56;
        const auto [from, to] = leaves(everything);
        const bool from_end = has_literal(part, "last");
        const u64 most = from_end ? to - from : to;
        return most && most < all ? disk::portion{most, from_end} : disk::portion();
    }

    bool run(dataset& set, disk::portion) override {
        const auto [from, to] = leaves(set.rows());
        set.range(from + 1, to);
        return true;
    }
};

}  // namespace

step_ptr inner_step(const step::context& in) {
    return std::make_unique<inner_filter>(in);
}
step_ptr comparing_step(const step::context& in) {
    if (!child(in.part, r_expr)) return std::make_unique<distinct_filter>(in);
    return std::make_unique<comparing_filter>(in);
}
step_ptr limit_step(const step::context& in) {
    return std::make_unique<limit>(in);
}

}  // namespace vor::db::sql
