// avl_t's operations on many entries at once.
//
//   entry file   entries {u64 row id, value} as they lie in memory, back to back. Padding is
//                ignored, and so is a partial entry at the end
//
// The imports replace the whole content of one tree by entries in any order; the caller has to
// replace that of the column's other tree. Without entries the old content stays. It also stays on
// false (two entries were the same by the tree's order, or the disk failed), unless only reopening
// or the last sync failed. The imports exchange the tree's files: no operation may be open on it,
// and no other thread may use a store of the same journal meanwhile.

#pragma once

#include <algorithm>
#include <memory>

#include "disk_adt/avl_t.h"
#include "disk_adt/bulk_build.h"
#include "disk_adt/damage_watch.h"
#include "util/new_file.h"
#include "util/settings.h"

namespace vor::disk_adt {

// swap_in, synced: the journal may soon hold changes of the new files.
inline bool swap_in_synced(node_store& store) {
    for (const auto& path : {store.free_path() + ".new", store.data_path() + ".new"}) {
        rec_file file;
        if (!file.open(path, rec_file::mode::existing) || !file.sync()) return report_errno(path);
    }
    const adt::string::xstring& path = store.data_path();
    return swap_in(store) && (util::sync_dir(util::directory_of(path)) || report_errno(path));
}

// fill(entry_sorter) -> bool adds the entries.
template <class E, bool sized>
bool replace_content(avl_t<E, sized>& tree, auto fill) {
    node_store& store = tree.store();
    const adt::string::xstring data_path = store.data_path() + ".new";
    return try_build([&] {
        entry_sorter<E> entries(util::external_sort_count, data_path);
        if (!fill(entries)) return false;
        if (!entries.count()) return true;
        balanced_writer to(data_path, store.free_path() + ".new", entries.count(), tree.layout());
        const auto same = [](const E& a, const E& b) { return adt::order<E>::cmp(a, b) == 0; };
        const auto put = [&](const E& e) { return to.put(e); };
        if (!entries.each(same, put) || !to.finish()) return false;
        const bool replaced = swap_in_synced(store);
        tree.reload();
        return replaced;
    });
}

template <class E, bool sized>
bool avl_t<E, sized>::mtr_import(const adt::vector<E>& entries) {
    return replace_content(*this, [&](entry_sorter<E>& to) {
        return std::all_of(entries.begin(), entries.end(), [&](const E& e) { return to.add(e); });
    });
}

template <class E, bool sized>
bool avl_t<E, sized>::import_from_disk(const adt::string::xstring& path) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.data, "rb"),
                                                               std::fclose);
    return file && replace_content(*this, [&](entry_sorter<E>& to) {
               for (E e; std::fread(static_cast<void*>(&e), sizeof e, 1, file.get()) == 1;) {
                   if (!to.add(e)) return false;
               }
               return !std::ferror(file.get());
           });
}

// Writes an entry file, in the tree's order. False: not all of it could be read or written.
template <class E, bool sized>
bool avl_t<E, sized>::dump(std::FILE* to) const {
    const damage_watch damage;
    tree_cursor at(*this);
    for (at.seek_first(); at.entry(); at.next()) {
        if (std::fwrite(at.entry(), sizeof(E), 1, to) != 1) return false;
    }
    return !damage.met();
}

// The rows with the ranks `from` to `to`, both included and counted from 0, as far as there are
// any. If `from` is past the last row, out is unchanged.
template <class E, bool sized>
void avl_t<E, sized>::range(u64 from, u64 to, adt::vector<E>& out) const requires sized {
    if (from >= size() || from > to) return;
    adt::vector<E> found;
    found.resize(std::min(to, size() - 1) - from + 1);
    tree_cursor at(*this);
    at.seek_rank(from);
    for (E& e : found) {
        if (!at.entry()) return;  // damaged
        get_entry(at.entry(), e);
        at.next();
    }
    out.swap(found);
}

}  // namespace vor::disk_adt
