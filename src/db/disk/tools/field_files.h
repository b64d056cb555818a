// Writes a column to a file, and replaces its content or that of its index alone.

#pragma once

#include <algorithm>
#include <cstdio>

#include "db/disk/field_bulk.h"
#include "db/disk/tools/value_file.h"
#include "disk_adt/tools/whole_trees.h"

namespace vor::db {

// fill(idx_builder) -> bool adds the entries. refill() also fails for a direct-mapped index, which
// can only hold what the rows do.
template <class T>
bool refill(index<T>& idx, auto fill) {
    disk_adt::node_store* const store = idx.store();
    return store && disk_adt::try_build([&] {
               const adt::string::xstring& path = store->data_path();
               disk::idx_builder<T> content({path.data, path.length - 3},
                                            {.allow_repeat = !idx.is_unique()});
               if (!fill(content)) return false;
               if (content.count() == 0) return true;
               if (!content.build() || !disk_adt::swap_in_synced(*store)) return false;
               if (util::auto_cache) idx.cache(util::auto_cache_ratio);
               return true;
           });
}

template <class T>
bool index<T>::recreate(const entries_t& rows) {
    return refill(*this, [&](auto& content) {
        return std::all_of(rows.begin(), rows.end(),
                           [&](const entry& e) { return content.add(e); });
    });
}

template <class T>
bool index<T>::import_from(const adt::string::xstring& path) {
    return refill(*this, [&](auto& content) {
        disk::value_file<T> values(path);
        for (entry e{1, {}}; values.next(e.value); ++e.row_id)
            if (!content.add(e)) return false;
        return values.is_whole();
    });
}

}  // namespace vor::db

namespace vor::db::disk {

template <class T>
bool field<T>::import_from(const adt::string::xstring& path) {
    field_builder<T> content(column_path(), *this);
    value_file<T> values(path);
    for (entry row = {1, {}}; values.next(row.value); ++row.row_id) content.add(row);
    return values.is_whole() && replace(content);
}

template <class T>
bool field<T>::import_from(std::FILE* stream) {
    adt::vector<entry> all;
    for (entry row; std::fread(static_cast<void*>(&row), sizeof row, 1, stream) == 1;) {
        all.push_back(row);
    }
    std::sort(all.begin(), all.end(), adt::key_less<entry>);

    field_builder<T> content(column_path(), *this);
    u64 last = 0;
    for (const entry& row : all) {
        if (row.row_id == last || row.row_id > greatest_row_id) return false;
        last = row.row_id;
        content.add(row);
    }
    return !std::ferror(stream) && replace(content);
}

// All rows by ascending ids. False if not all of them could be read or written. The caller must
// hold the column's lock.
template <class T>
bool field<T>::export_to(std::FILE* stream) const {
    return rows.dump(stream);
}

}  // namespace vor::db::disk
