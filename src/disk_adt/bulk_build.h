// Whole trees at once: replaces a tree's content by n entries that come in its order.
//
// balanced_writer makes a new record file and free-slot file beside the live ones, swap_in puts
// them in their place. A build that fails or is killed before that changes nothing.

#pragma once

#include <new>
#include <vector>

#include "adt/vector.h"
#include "adt/xstring.h"
#include "disk_adt/level_groups.h"
#include "disk_adt/node_layout.h"
#include "disk_adt/node_store.h"
#include "disk_adt/rec_file.h"
#include "util/refuse.h"

namespace vor::disk_adt {

// The tree's shape depends on n alone. Slot i of a row tree holds the i-th entry, so that rows can
// be found by their place. An index is laid out for searches (level_groups.h).
class balanced_writer {
public:
    // n: the number of entries that will come. Files under these names are overwritten.
    balanced_writer(const adt::string::xstring& data_path, const adt::string::xstring& free_path,
                    u64 n, node_layout layout);

    // Removes the new files unless finish() returned true.
    ~balanced_writer();

    balanced_writer(const balanced_writer&) = delete;
    balanced_writer& operator=(const balanced_writer&) = delete;

    // Appends the next entry. Prints a message when the disk is full.
    template <class E>
    [[nodiscard]] bool put(const E& entry) {
        char* place = next_record();
        if (place) put_entry(place, entry);
        return place;
    }

    // True when all n entries are in the files, which hold an empty tree if n is 0.
    [[nodiscard]] bool finish();

private:
    // The top of a subtree, which may be empty.
    struct top_node {
        u64 slot;
        u64 size;  // of the subtree
    };

    // The slots [first, end) of one subtree whose nodes are stored in order, below the node in slot
    // `parent`.
    struct range {
        u64 first;
        u64 end;
        i64 parent;

        u64 size() const { return end - first; }
        u64 middle() const { return first + (size() - 1) / 2; }
        top_node top() const { return {middle(), size()}; }
    };

    // Consecutive records that are not in the file yet.
    struct stream {
        adt::vector<char> block;
        u64 used = 0;  // bytes
        u64 next = 0;  // slot after them
    };

    // Writes all but the entry of the next record and returns the entry's place; null on failure.
    char* next_record();
    char* next_upper();
    // Every record goes through these two; calls would take a fifth of the time.
    inline char* append(stream& to, u64 slot);
    inline char* link(char* record, i64 parent, top_node left, top_node right) const;
    i64 pos_of(top_node n) const { return n.size ? pos_of(n.slot) : no_node; }
    i64 pos_of(u64 slot) const { return static_cast<i64>(slot * layout.rec_len()); }
    void open(range r);
    void open_lowest();
    bool have_all_come() const { return !depth && lowest >> groups.upper_levels(); }
    bool flush(stream& from);

    adt::string::xstring data_path;
    adt::string::xstring free_path;
    const node_layout layout;
    const level_groups groups;

    rec_file file;
    std::vector<stream> streams;  // one for each group
    u64 written = 0;              // records in the file
    bool sound = true;
    bool done = false;

    // Ranges whose top has not come yet, innermost last: one for each level at most.
    range open_ranges[64];
    u64 depth = 0;
    u64 lowest = 0;  // how many subtrees of the lowest group were opened
};

// Returns the build's result, or false after a message when memory runs out.
template <class builder>
bool try_build(builder build) {
    try {
        return build();
    } catch (const std::bad_alloc&) {
        return util::refuse("mtr_import failed with bad_alloc exception.\n");
    }
}

// Replaces a store's files by the new ones beside them, whose names end in ".new", and reopens it.
// Sync the new files first, unless the whole database is synced later. On false it still has the
// old tree, or couldn't be reopened and is closed. A kill in between leaves an empty free-slot
// stack beside the old tree, which only wastes its unused slots.
[[nodiscard]] bool swap_in(node_store& store);

}  // namespace vor::disk_adt
