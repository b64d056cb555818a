// The direct-mapped index of a unique integer column: finds a row by looking into the slot of its
// value (slot_file.h). The column accepts values from its min up to, but not including, its max.
//
// Changes are written straight to the file, outside the journal. So the file isn't trusted when the
// column is opened, nor after the rollback of a statement that changed too much to be remembered:
// the next use rebuilds it from the rows. If that fails, the rows themselves are searched, and the
// index refuses changes until a rebuild succeeds.

#pragma once

#include <algorithm>
#include <cstdio>

#include "db/disk/idx_builder.h"
#include "db/disk/index.h"
#include "disk_adt/damage_watch.h"
#include "disk_adt/tree_reads.h"
#include "util/threshold.h"

namespace vor::db::disk {

// Above this many slots for each row, searching the rows is faster.
inline util::threshold slots_for_a_row{"slots for each row", 64, 1};

template <class T>
class uidx_h : public index<T> {
public:
    using typename index<T>::entry;
    using typename index<T>::entries_t;
    using typename index<T>::ids_t;
    using row_tree = disk_adt::row_tree<T>;

    // column: the prefix of its file names. rows: the column's, which must outlive the index.
    uidx_h(const adt::string::xstring& column, const fd_opt& opt, const row_tree& rows)
        : column(column), opt(opt), range(opt), rows(rows) {}

    bool is_unique() const override { return true; }
    void cache(float) override {}

    void entries(const bounds<T>& within, u64 limit, bool from_end, entries_t& out) const override {
        entries_t found;
        const bool mapped = refresh();
        const stretch part = slots_of(within);
        if (mapped && (part.end - part.first) / slots_for_a_row <= rows.size()) {
            search_slots(part, limit, from_end, found);
        } else {
            search_rows(within, limit, from_end, found);
        }
        out.swap(found);
    }
    void entries(const bounds<T>& within, u64 limit, bool from_end, ids_t& out) const override {
        entries_t found;
        entries(within, limit, from_end, found);
        ids_of(found, out);
    }

    // Reads a limited number of slots, which have few rows where the values are sparse.
    bool few(const bounds<T>& within, portion wanted, ids_t& out) const override {
        if (wanted.most == index<T>::no_limit || !refresh())
            return index<T>::few(within, wanted, out);
        const stretch all = slots_of(within);
        const u64 slots = std::min(all.end - all.first, wanted.most * slots_for_a_row);
        entries_t found;
        search_slots(wanted.from_end ? stretch{all.end - slots, all.end}
                                     : stretch{all.first, all.first + slots},
                     wanted.most, wanted.from_end, found);
        ids_of(found, out);
        return slots == all.end - all.first && out.size < wanted.most;
    }

    bool insert(const entry& e) override {
        return range.has(e.value) && refresh() && !row_of(e.value) && put(e);
    }
    bool delete_eq(const entry& e) override {
        return range.has(e.value) && refresh() && row_of(e.value) && take_out(e.value);
    }
    bool update_eq(const entry& old, const entry& new_) override {
        if (!range.has(old.value) || !range.has(new_.value) || !refresh()) return false;
        if (!row_of(old.value) || (old.value != new_.value && row_of(new_.value))) return false;
        return take_out(old.value) && put(new_);
    }

    bool update_rows(const disk_adt::row_set&, typename index<T>::sorter&) override {
        return false;
    }
    // Many rows are deleted: rebuilding the index from the others is faster.
    bool delete_rows(const disk_adt::row_set&) override {
        current = false;
        return true;
    }
    bool clear() override { return refresh() && slots.clear(); }

    disk_adt::node_store* store() override { return nullptr; }
    void begin_op() override { slots.begin(); }
    void rows_taken_back() override { current = current && slots.take_back(); }
    [[nodiscard]] bool swap_in() override { return take(column); }
    void follow_files(const adt::string::xstring& name) override { column = name; }

private:
    static void ids_of(const entries_t& found, ids_t& out) {
        out.reserve_exact(found.size);
        for (const entry& e : found) out.push_back(e.row_id);
    }

    adt::string::xstring path() const { return column + ".ih"; }

    u64 row_of(const T& v) const { return slots.row_at(range.distance(v)); }
    bool put(const entry& e) {
        const u64 n = range.distance(e.value);
        return write(n, range.taken(n, e.row_id));
    }
    bool take_out(const T& v) { return write(range.distance(v), range.emptied()); }
    bool write(u64 n, const value_slot& slot) {
        current = slots.write(n, slot);
        return current;
    }

    // ---- Keeping up with the rows

    // Rebuilds the file if it may differ from the rows. False if that failed.
    bool refresh() const {
        if (!current && !try_build([&] { return make_anew(); }))
            std::printf("%s: can't be rebuilt from the rows.\n", path().data);
        return current;
    }

    // Under another name: a load may be building the column's new files under the usual ones.
    bool make_anew() const {
        const disk_adt::damage_watch damage;
        const adt::string::xstring beside = path();
        idx_builder<T> content(beside, opt);
        const auto add = [&](const entry& e) { return content.add(e); };
        return disk_adt::each_entry<entry>(rows, add) && !damage.met() && content.build() &&
               take(beside);
    }

    // Installs what was built for a column of that path.
    bool take(const adt::string::xstring& built) const {
        current = std::rename((built + ".ih.new").data, path().data) == 0 && slots.open(path());
        return current;
    }

    // ---- Searching

    struct stretch {
        u64 first;
        u64 end;
    };

    // The slots of the values within the bounds, as far as the file has them.
    stretch slots_of(const bounds<T>& within) const {
        const u64 all = slots.end();
        const auto place = [&](const T& v) { return std::min(range.distance(v), all); };
        u64 first = 0;
        u64 end = all;
        if (within.lo && *within.lo >= range.min) first = place(*within.lo) + within.above_lo;
        if (within.hi) {
            end = *within.hi < range.min ? 0 : std::min(place(*within.hi) + !within.below_hi, all);
        }
        return {first, std::max(first, end)};
    }

    void search_slots(stretch part, u64 limit, bool from_end, entries_t& found) const {
        auto [first, end] = part;
        adt::vector<value_slot> block;
        block.resize(std::min<u64>(end - first, 4096));
        while (first < end && found.size < limit) {
            const u64 n = std::min(end - first, block.size);
            const u64 start = from_end ? end - n : first;
            slots.read(start, block.data, n);
            for (u64 i = 0; i < n && found.size < limit; ++i) {
                const u64 at = from_end ? n - 1 - i : i;
                if (block[at].row_id) found.push_back({block[at].row_id, range.value(start + at)});
            }
            from_end ? end -= n : first += n;
        }
        if (from_end) std::reverse(found.begin(), found.end());
    }

    void search_rows(const bounds<T>& within, u64 limit, bool from_end, entries_t& found) const {
        disk_adt::each_entry<entry>(rows, [&](const entry& e) {
            if (within.has(e.value)) found.push_back(e);
            return true;
        });
        std::sort(found.begin(), found.end(),
                  [](const entry& a, const entry& b) { return a.value < b.value; });
        if (found.size <= limit) return;
        if (from_end) std::copy(found.end() - limit, found.end(), found.begin());
        found.size = limit;
    }

    adt::string::xstring column;
    const fd_opt opt;
    const slot_range<T> range;
    const row_tree& rows;
    mutable slot_file slots;
    mutable bool current = false;
};

}  // namespace vor::db::disk
