// The index of a column: finds rows by value. This is all that a column knows of it.
//
// Entries are {row_id, value}, ordered by value, then by row id. A unique index holds one entry for
// each value; the others hold one for each row. Selections deliver entries in this order, always
// ascending. Nothing here locks: reads need the column's lock as much as writes do.

#pragma once

#include "adt/order.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/disk/index_files.h"
#include "db/disk/op_type.h"
#include "db/types.h"
#include "disk_adt/entry_sorter.h"

namespace vor::disk_adt {
class row_set;
class tree_core;
}  // namespace vor::disk_adt

namespace vor::db {

using disk::bounds;

template <class T>
class index : public disk::index_files {
public:
    using entry = field_sv<T>;
    using entries_t = adt::vector<entry>;
    using ids_t = adt::vector<u64>;

    static constexpr u64 no_limit = ~u64{0};

    // The first `limit` entries within the bounds, or the last ones if from_end; or only their row
    // ids. out is empty on entry, and stays empty if an allocation throws.
    virtual void entries(const bounds<T>& within, u64 limit, bool from_end,
                         entries_t& out) const = 0;
    virtual void entries(const bounds<T>& within, u64 limit, bool from_end, ids_t& out) const = 0;

    // Some row ids within the bounds, in time that depends only on how many are wanted. Returns
    // whether these are all. If not, they are the first or last ones, possibly fewer than wanted.
    virtual bool few(const bounds<T>& within, disk::portion wanted, ids_t& out) const {
        const bool single = is_unique() && within.lo && within.hi &&  // at most one
                            !adt::key_less(*within.lo, *within.hi);
        entries(within, single ? std::min<u64>(1, wanted.most) : wanted.most, wanted.from_end, out);
        return out.size < wanted.most || (single && out.size);
    }

    virtual bool is_unique() const = 0;

    // Loads top levels into memory: ratio of those that the column's cache level allows.
    virtual void cache(float ratio) = 0;

    // False if refused: the index has the value already (unique), or the very same entry.
    virtual bool insert(const entry& e) = 0;

    // Replaces one entry by another. False when old is not there or new_ is refused; nothing has
    // changed then.
    virtual bool update_eq(const entry& old, const entry& new_) = 0;

    // Removes an entry. False if it is not there. A unique index compares only the value.
    virtual bool delete_eq(const entry& e) = 0;

    // Prefetches entries that are about to be removed: see avl_t::approach.
    virtual void approach(const mem::idx_rsv<T>*, u64) const {}

    // Change many rows in one walk over the whole index. A unique index can't be updated like this:
    // whether it refuses a value depends on the order of the rows.
    using sorter = disk_adt::entry_sorter<mem::idx_rsv<T>>;
    virtual bool update_rows(const disk_adt::row_set& rows, sorter& new_) = 0;
    virtual bool delete_rows(const disk_adt::row_set& rows) = 0;

    virtual bool clear() = 0;

    // All entries, in order. Null if the index is no tree.
    virtual const disk_adt::tree_core* tree() const { return nullptr; }

    // What a code of op_type.h selects by value, into an entries_t or an ids_t. k is the operand of
    // codes that take a count. Returns whether anything was found; if not, out is empty.
    bool select(disk::op_type op, const T& a, const T& b, u64 k, auto& out) const {
        using disk::selection;
        const selection& s = selection::of_code(op);
        const bool single = op == disk::op_type::eq && is_unique();
        const u64 limit = s.most == selection::a_many          ? k
                          : s.most == selection::one || single ? 1
                                                               : no_limit;
        const T* const ends[] = {nullptr, &a, &a, &a, &b, &b};
        entries({ends[s.from], ends[s.to], s.from == selection::after_a,
                 s.to == selection::before_a || s.to == selection::before_b},
                limit, s.from_end, out);
        return out.size != 0;
    }

    // The same by name.
    bool select_eq(const T& v, auto& out) const { return select(disk::op_type::eq, v, v, 0, out); }
    bool select_lt(const T& v, auto& out) const { return select(disk::op_type::lt, v, v, 0, out); }
    bool select_le(const T& v, auto& out) const { return select(disk::op_type::le, v, v, 0, out); }
    bool select_gt(const T& v, auto& out) const { return select(disk::op_type::gt, v, v, 0, out); }
    bool select_ge(const T& v, auto& out) const { return select(disk::op_type::ge, v, v, 0, out); }

    // Between lo and hi. The letters after btw_ name the test of hi first, then that of lo.
    bool select_btw_lege(const T& lo, const T& hi, auto& out) const {
        return select(disk::op_type::btw_lege, lo, hi, 0, out);
    }
    bool select_btw_ltge(const T& lo, const T& hi, auto& out) const {
        return select(disk::op_type::btw_ltge, lo, hi, 0, out);
    }
    bool select_btw_legt(const T& lo, const T& hi, auto& out) const {
        return select(disk::op_type::btw_legt, lo, hi, 0, out);
    }
    bool select_btw_ltgt(const T& lo, const T& hi, auto& out) const {
        return select(disk::op_type::btw_ltgt, lo, hi, 0, out);
    }

    // The k smallest or largest. True only when there were k; out has what there is in any case.
    bool select_min_k(u64 k, auto& out) const {
        return select(disk::op_type::min_k, {}, {}, k, out) && out.size == k;
    }
    bool select_max_k(u64 k, auto& out) const {
        return select(disk::op_type::max_k, {}, {}, k, out) && out.size == k;
    }

    // The smallest or largest. out is unchanged if the index is empty.
    bool select_min(entry& out) const { return select_one(disk::op_type::min, out); }
    bool select_max(entry& out) const { return select_one(disk::op_type::max, out); }

    // ---- For users of the library: tools/field_files.h

    // Replace the whole content with these rows, or with the values of a file, whose rows are
    // numbered from 1. False, with the old content kept, if a write failed, a unique index met a
    // repeated value or any index met the same entry twice.
    bool recreate(const entries_t& rows);
    bool import_from(const adt::string::xstring& path);

private:
    bool select_one(disk::op_type op, entry& out) const {
        entries_t one;
        if (!select(op, {}, {}, 1, one)) return false;
        out = one[0];
        return true;
    }
};

}  // namespace vor::db
