// The ordered index of a column: a persistent tree in the files column.ix and column.iu.
//
// A unique index is ordered by value alone and refuses a second row with the same value; that is
// what keeps the column unique. The others are ordered by value, then by row id.

#pragma once

#include <cstdio>
#include <memory>
#include <new>

#include "db/disk/idx_reads.h"
#include "db/disk/value_file.h"
#include "disk_adt/avl_t.h"
#include "disk_adt/bulk_build.h"
#include "disk_adt/entry_sorter.h"
#include "util/settings.h"

namespace vor::db::disk {

// Makes the two files of an index anew, beside those in use, from entries in any order.
template <class T>
class idx_builder {
public:
    idx_builder(const adt::string::xstring& data_path, const adt::string::xstring& free_path,
                bool unique)
        : data_path(data_path),
          free_path(free_path),
          unique(unique),
          entries(util::external_sort_count, data_path) {}

    [[nodiscard]] bool add(const field_sv<T>& e) { return entries.add({e}); }
    u64 count() const { return entries.count(); }

    // False when a unique index would hold a value twice, or the disk failed. No file is left then.
    [[nodiscard]] bool build() {
        disk_adt::balanced_writer writer(data_path, free_path, entries.count(),
                                         disk_adt::layout_of<field_sv<T>>(false));
        mem::idx_rsv<T> last, e;
        for (u64 i = 0; i < entries.count(); ++i, last = e) {
            if (!entries.next(e)) return false;
            if (unique && i && adt::order<T>::cmp(last.value, e.value) == 0) return false;
            if (!writer.put(e)) return false;
        }
        return writer.finish();
    }

private:
    const adt::string::xstring data_path;
    const adt::string::xstring free_path;
    const bool unique;
    disk_adt::entry_sorter<mem::idx_rsv<T>> entries;
};

// What a build answers, or false after a message when memory runs out.
template <class builder>
bool try_build(builder build) {
    try {
        return build();
    } catch (const std::bad_alloc&) {
        std::puts("mtr_import failed with bad_alloc exception.");
        return false;
    }
}

// Replaces the content of an open index by what fill(idx_builder) -> bool adds. Without any, or on
// false, the old one stays.
template <class T, class filler>
bool refill_index(disk_adt::node_store& store, bool unique, filler fill) {
    const adt::string::xstring data_path = store.data_path() + ".new";
    const adt::string::xstring free_path = store.free_path() + ".new";
    return try_build([&] {
        idx_builder<T> content(data_path, free_path, unique);
        if (!fill(content)) return false;
        if (content.count() == 0) return true;
        return content.build() && disk_adt::swap_in(store);
    });
}

template <class T, bool unique>
class idx_t : public idx_reads<T> {
public:
    using typename index<T>::entry;
    using typename index<T>::entries_t;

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

    bool insert(const entry& e) override { return entries.insert({e}); }
    bool delete_eq(const entry& e) override { return entries.erase({e}); }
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

    bool recreate(const entries_t& rows) override {
        return refill([&](idx_builder<T>& content) {
            for (const entry& e : rows) {
                if (!content.add(e)) return false;
            }
            return true;
        });
    }

    bool import_from(const adt::string::xstring& path) override {
        return refill([&](idx_builder<T>& content) {
            value_file<T> values(path);
            for (entry e{1, {}}; values.next(e.value); ++e.row_id) {
                if (!content.add(e)) return false;
            }
            return values.is_whole();
        });
    }

protected:
    const disk_adt::tree_core& tree() const override { return entries; }

private:
    using tree_t =
        disk_adt::avl_t<std::conditional_t<unique, mem::idx_sv<T>, mem::idx_rsv<T>>, false>;

    template <class filler>
    bool refill(filler fill) {
        if (!refill_index<T>(entries.store(), unique, fill)) return false;
        entries.reload();
        return true;
    }

    tree_t entries;
};

}  // namespace vor::db::disk
