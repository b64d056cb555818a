// Operations on a column whose type is known only at run time: a table for each operation, an entry
// for each of the twenty types.
//
//   tab_tables::ins_fd_fn_t[fd.type](fd, value)
//
// Entries take the column's lock themselves, exclusively. Values are of the column's own type
// (val_to_column has seen to that); a NULL is refused. What answers false has changed nothing,
// unless a write failed: then the commit unit takes everything back.

#pragma once

#include <memory>

#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/disk/column_builder.h"
#include "db/disk/fd_opt.h"
#include "db/disk/op_type.h"
#include "db/disk/tab_fd.h"
#include "db/val.h"

namespace vor::disk_adt {
class journal;
class node_store;
}  // namespace vor::disk_adt

namespace vor::db::disk {

// A row to fetch: its id, and its place in the result.
struct row_pick {
    u64 id;
    u64 at;
};
using row_order = adt::vector<row_pick>;

// Where the value for that place goes.
using cell_at = val& (*)(void* result, u64 at);

struct tab_tables {
    static constexpr u64 types = 20;

    // ---- The column as a whole

    // Opens the files at fd.path, creating what is missing, and sets fd.field, vi and type. An
    // index that is missing beside rows is built anew. False, after a message, when that isn't
    // possible.
    static bool (*const from_fd_fn_t[types])(tab_fd& fd, disk_adt::journal& log, const fd_opt& opt,
                                             u16 cache_level);

    // A new content for a column of this type, beside the files at path (see column_builder.h).
    static std::unique_ptr<column_builder> (*const build_fd_fn_t[types])(
        const adt::string::xstring& path, bool allow_repeat);

    // Its files: the row tree's and the index's.
    struct stores {
        disk_adt::node_store* rows;
        disk_adt::node_store* idx;
    };
    static stores (*const stores_fd_fn_t[types])(tab_fd& fd);

    // To be called after the stores got other files: warms the trees and sets last_id to the
    // greatest row id present.
    static void (*const reload_fd_fn_t[types])(tab_fd& fd);

    static u64 (*const size_fd_fn_t[types])(tab_fd& fd);  // number of rows

    // ---- Rows

    // A new row with the id last_id + 1. False when a unique column holds the value already.
    static bool (*const ins_fd_fn_t[types])(tab_fd& fd, const val& v);

    // Takes the newest row back; its id is the next to be handed out. True on an empty column.
    static bool (*const uins_fd_fn_t[types])(tab_fd& fd);

    static bool (*const ubid_fd_fn_t[types])(tab_fd& fd, u64 id, const val& v);
    static bool (*const dbid_fd_fn_t[types])(tab_fd& fd, u64 id);

    // Puts a deleted row back under its old id.
    static bool (*const rins_fd_fn_t[types])(tab_fd& fd, u64 id, const val& v);

    // ---- Reading

    // The ids of the rows that fulfil a condition. False when there are none, with out untouched;
    // only first_k and last_k answer true on an empty column.
    static bool (*const sel_fd_sfn_t[types])(tab_fd& fd, op_type op, const val& a, const val& b,
                                             adt::vector<u64>& out);

    // One cell. For an id that the column lacks: false, and the type's default value.
    static bool (*const sbid_fd_fn_t[types])(tab_fd& fd, u64 id, val& out);

    // Many cells in one walk. Rows must come in the order of their ids; one may come repeatedly.
    // Answers how many the column has; the others get the type's default value.
    static u64 (*const sbic_fd_fn_t[types])(tab_fd& fd, const row_order& rows, cell_at cell,
                                            void* result);
};

}  // namespace vor::db::disk
