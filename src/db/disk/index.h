// The index of a column: finds rows by value. This is all that a column knows of it.
//
// Entries are {row_id, value}, ordered by value, then by row id. A unique index holds one entry for
// each value; the others hold one for each row. Selections deliver entries in this order, always
// ascending. Nothing here locks: reads need the column's lock as much as writes do.

#pragma once

#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/types.h"
#include "disk_adt/entry_sorter.h"

namespace vor::disk_adt {
class node_store;
class row_set;
}  // namespace vor::disk_adt

namespace vor::db {

// A stretch of values. An end without a value is open to that side.
template <class T>
struct bounds {
    const T* lo = nullptr;
    const T* hi = nullptr;
    bool above_lo = false;  // lo itself is outside
    bool below_hi = false;  // hi itself is outside
};

template <class T>
class index {
public:
    using entry = field_sv<T>;
    using entries_t = adt::vector<entry>;
    using ids_t = adt::vector<u64>;

    static constexpr u64 no_limit = ~u64{0};

    virtual ~index() = default;

    // The first `limit` entries within the bounds, or the last ones if from_end; or their row ids
    // alone. out is empty on entry, and still is when an allocation throws.
    virtual void entries(const bounds<T>& within, u64 limit, bool from_end,
                         entries_t& out) const = 0;
    virtual void entries(const bounds<T>& within, u64 limit, bool from_end, ids_t& out) const = 0;

    virtual bool is_unique() const = 0;

    // Loads top levels into memory: ratio of those that the column's cache level allows.
    virtual void cache(float ratio) = 0;

    // False when the index refuses the entry: its value is there (unique), or the very same entry.
    virtual bool insert(const entry& e) = 0;

    // Replaces one entry by another. False when old is not there or new_ is refused; nothing has
    // changed then.
    virtual bool update_eq(const entry& old, const entry& new_) = 0;

    // Takes an entry out. False when it is not there. A unique index looks at the value alone.
    virtual bool delete_eq(const entry& e) = 0;

    // The same for many rows, in one walk over the whole index. Only one with repeats can be
    // updated like this: whether a unique one refuses a value depends on the order of the rows.
    using sorter = disk_adt::entry_sorter<mem::idx_rsv<T>>;
    virtual bool update_rows(const disk_adt::row_set& rows, sorter& new_) = 0;
    virtual bool delete_rows(const disk_adt::row_set& rows) = 0;

    virtual bool clear() = 0;

    // Replace the whole content, by these rows or by the values of a file, whose rows are numbered
    // from 1. False when it can't be written or a unique index met a repeated value; the old
    // content stays then.
    virtual bool recreate(const entries_t& rows) = 0;
    virtual bool import_from(const adt::string::xstring& path) = 0;

    // What a commit unit has to end together with the column's rows; null when there is none.
    virtual disk_adt::node_store* store() = 0;

    // The selections; out is an entries_t or an ids_t. All answer whether anything was found, and
    // out is empty when not.
    bool select_eq(const T& v, auto& out) const {
        entries({&v, &v}, is_unique() ? 1 : no_limit, false, out);
        return out.size != 0;
    }
    bool select_lt(const T& v, auto& out) const { return select({nullptr, &v, false, true}, out); }
    bool select_le(const T& v, auto& out) const { return select({nullptr, &v}, out); }
    bool select_gt(const T& v, auto& out) const { return select({&v, nullptr, true}, out); }
    bool select_ge(const T& v, auto& out) const { return select({&v, nullptr}, out); }

    // Between lo and hi. The letters after btw_ tell the test of hi first, then that of lo.
    bool select_btw_lege(const T& lo, const T& hi, auto& out) const {
        return select({&lo, &hi}, out);
    }
    bool select_btw_ltge(const T& lo, const T& hi, auto& out) const {
        return select({&lo, &hi, false, true}, out);
    }
    bool select_btw_legt(const T& lo, const T& hi, auto& out) const {
        return select({&lo, &hi, true, false}, out);
    }
    bool select_btw_ltgt(const T& lo, const T& hi, auto& out) const {
        return select({&lo, &hi, true, true}, out);
    }

    // The k smallest or largest. True only when there were k; out has what there is in any case.
    bool select_min_k(u64 k, auto& out) const { return select_k(k, false, out); }
    bool select_max_k(u64 k, auto& out) const { return select_k(k, true, out); }

    // The smallest or largest. out keeps what it had when the index is empty.
    bool select_min(entry& out) const { return select_one(false, out); }
    bool select_max(entry& out) const { return select_one(true, out); }

private:
    bool select(const bounds<T>& within, auto& out) const {
        entries(within, no_limit, false, out);
        return out.size != 0;
    }
    bool select_k(u64 k, bool from_end, auto& out) const {
        if (k == 0) return false;
        entries({}, k, from_end, out);
        return out.size == k;
    }
    bool select_one(bool from_end, entry& out) const {
        entries_t one;
        if (!select_k(1, from_end, one)) return false;
        out = one[0];
        return true;
    }
};

}  // namespace vor::db
