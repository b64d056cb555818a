// The ordered index of a column: a persistent tree in the files column.ix and column.iu.
//
// A unique index is ordered by value alone and refuses a second row with the same value; that is
// what keeps the column unique. The others are ordered by value, then by row id.

#pragma once

#include <memory>

#include "db/disk/idx_reads.h"
#include "disk_adt/avl_t.h"
#include "disk_adt/bulk_build.h"

namespace vor::db::disk {

template <class T, bool unique>
class idx_t : public idx_reads<T> {
public:
    using typename index<T>::entry;

    // Opens the files of a column, or creates them. Null after a message.
    static std::unique_ptr<idx_t> open(disk_adt::journal& log, const adt::string::xstring& column,
                                       u16 cache_level) {
        auto store =
            disk_adt::node_store::open_store(log, column + ".ix", column + ".iu", tree_t::rec_len);
        if (!store) return nullptr;
        return std::make_unique<idx_t>(std::move(store), cache_level);
    }
    idx_t(std::unique_ptr<disk_adt::node_store> store, u16 cache_level)
        : entries(std::move(store), cache_level) {}

    bool is_unique() const override { return unique; }
    void cache(float ratio) override { entries.cache(ratio); }

    disk_adt::node_store* store() override { return &entries.store(); }
    bool swap_in() override { return disk_adt::swap_in(entries.store()); }
    void follow_files(const adt::string::xstring& column) override {
        entries.store().follow_files(column + ".ix", column + ".iu");
    }
    const disk_adt::tree_core* tree() const override { return &entries; }

    bool insert(const entry& e) override { return entries.insert({e}); }
    bool delete_eq(const entry& e) override { return entries.erase({e}); }
    void approach(const mem::idx_rsv<T>* going, u64 count) const override {
        entries.approach(going, count);
    }
    bool update_rows(const disk_adt::row_set& rows, typename index<T>::sorter& new_) override {
        if constexpr (unique) {
            return false;
        } else {
            return entries.exchange(rows, new_);
        }
    }
    bool delete_rows(const disk_adt::row_set& rows) override { return entries.erase_rows(rows); }
    bool clear() override { return entries.clear(); }

    bool update_eq(const entry& old, const entry& new_) override {
        disk_adt::operation op(entries.store());
        const bool found = entries.erase({old});
        const bool taken = found && entries.insert({new_});
        if (found && !taken) entries.insert({old});
        return op.commit() && taken;
    }

private:
    using tree_t =
        disk_adt::avl_t<std::conditional_t<unique, mem::idx_sv<T>, mem::idx_rsv<T>>, false>;

    tree_t entries;
};

}  // namespace vor::db::disk
