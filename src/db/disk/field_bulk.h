// Whole columns: column_builder for a type of values, and the repair of field.

#pragma once

#include <algorithm>
#include <mutex>

#include "db/disk/changed_field.h"
#include "db/disk/column_builder.h"
#include "db/disk/column_files.h"
#include "db/disk/field.h"
#include "disk_adt/bulk_build.h"
#include "disk_adt/spool.h"
#include "util/new_file.h"
#include "util/process.h"
#include "util/threshold.h"

namespace vor::db::disk {

inline util::threshold bytes_of_a_block{"bytes of a new column in memory", 256 << 10, 1};

template <class T>
class field_builder : public column_builder {
public:
    using entry = field_sv<T>;

    field_builder(const adt::string::xstring& column, const fd_opt& opt)
        : column(column), opt(opt), earlier(column) {}
    ~field_builder() override {
        if (whole) column_files::remove_new(column);
    }

    bool add(u64 row_id, const val& v) override {
        if (v.is_null()) return false;
        add({row_id, static_cast<T>(v)});
        return true;
    }

    fit add_text(u64 row_id, const adt::string::xstring_view& text) override {
        T v;
        const fit how = text_to_column(text, v);
        if (how == fit::taken) add({row_id, v});
        return how;
    }

    void add(const entry& row) {
        if (latest.size == block && !put_aside()) return;
        latest.push_back(row);
    }

    void take(tab_fd& from, const row_change& rows) override {
        old = &from;
        change = &rows;
    }

    u64 count() const { return earlier.size() / sizeof(entry) + latest.size; }

    bool build() override {
        whole = sound && try_build([&] { return old ? write_changed() : write(); });
        if (!whole) column_files::remove_new(column);
        return whole;
    }

    void keep() override { whole = false; }

private:
    bool put_aside() {
        sound = sound && earlier.append(latest.data, latest.size * sizeof(entry));
        latest.size = 0;
        return sound;
    }

    bool write_changed() {
        const std::lock_guard lock(old->lock);
        return changed_field<T>(static_cast<field<T>&>(*old->field), column, *change).write();
    }

    bool write() {
        disk_adt::balanced_writer rows(column + ".dt.new", column + ".us.new", count(),
                                       disk_adt::layout_of<entry>(true));
        idx_builder<T> idx(column, opt);
        const auto take = [&](const adt::vector<entry>& some) {
            for (const entry& row : some) {
                if (!rows.put(row) || !idx.add(row)) return false;
            }
            return true;
        };

        adt::vector<entry> some;
        some.resize(std::min(block, earlier.size() / sizeof(entry)));
        for (u64 at = 0; at < earlier.size(); at += block * sizeof(entry)) {
            if (!earlier.read(at, some.data, block * sizeof(entry)) || !take(some)) return false;
        }
        const bool done = take(latest) && rows.finish() && idx.build();
        repeated = std::move(idx.repeated);
        return done;
    }

    // How many entries are kept in memory. A table can have a thousand columns that all collect
    // values at the same time, and each that exceeds this needs a file.
    const u64 block =
        std::min<u64>(bytes_of_a_block, util::usable_memory() / 8192) / sizeof(entry) + 1;
    const adt::string::xstring column;
    const fd_opt opt;
    adt::vector<entry> latest;
    disk_adt::spool earlier;  // whole blocks
    tab_fd* old = nullptr;
    const row_change* change = nullptr;
    bool sound = true;
    bool whole = false;  // the new files exist and are ours
};

template <class T>
bool field<T>::replace(field_builder<T>& content) {
    if (content.count() == 0) return true;
    if (!content.build()) return false;
    content.keep();
    const adt::string::xstring dir = util::directory_of(column_path());
    const bool replaced = sync_files(dir, ".new") && disk_adt::swap_in(store()) && idx->swap_in() &&
                          sync_dir(dir);  // before the journal records changes of these files
    reload();
    return replaced;
}

// Both trees hold the same entries: if only one is empty, its files were lost. An index that is no
// tree is rebuilt from the rows when it is used.
template <class T>
bool field<T>::repair() {
    const disk_adt::tree_core* tree = idx->tree();
    if (!tree) return true;
    const bool no_index = tree->root() == disk_adt::no_node;
    if (no_index == (size() == 0)) return true;
    return try_build([&] {
        field_builder<T> content(column_path(), *this);
        if (no_index) {
            disk_adt::each_entry<entry>(rows, [&](const entry& row) {
                content.add(row);
                return true;
            });
        } else {
            // There may be more than fit into memory.
            disk_adt::entry_sorter<entry> all(util::external_sort_count, column_path());
            const auto add = [&](const entry& row) { return all.add(row); };
            if (!disk_adt::each_entry<entry>(*tree, add)) return false;
            entry row;
            for (u64 i = 0; i < all.count(); ++i) {
                if (!all.next(row)) return false;
                content.add(row);
            }
        }
        return !store().has_failed() && !idx->store()->has_failed() && replace(content);
    });
}

}  // namespace vor::db::disk
