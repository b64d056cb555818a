// One column as its table holds it: where its files are, its type, its lock and the column itself.

#pragma once

#include <memory>
#include <shared_mutex>

#include "adt/types.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/dataset.h"
#include "db/disk/column_builder.h"
#include "db/disk/fd_opt.h"
#include "db/disk/index_files.h"
#include "db/disk/op_type.h"
#include "db/disk/row_order.h"
#include "db/types.h"
#include "db/val.h"

namespace vor::disk_adt {
class journal;
class node_store;
}  // namespace vor::disk_adt

namespace vor::db::disk {

// The greatest row id accepted from a file: there is always one left for the next row.
inline constexpr u64 greatest_row_id = ~u64{0} / 2;

// Where the values of a column go in a result: every `step` cells.
struct cells_at {
    val* first;
    u64 step;

    val& operator[](u64 row) const { return first[row * step]; }
};

// The type-independent part of a column, with its declaration. field<T> (field.h) is the rest.
class type_fd : public fd_opt {
public:
    explicit type_fd(const fd_opt& opt) : fd_opt(opt) {}
    virtual ~type_fd() = default;  // writes back and closes the column's files

    // Loads top levels of both trees: ratio of those that the cache level allows.
    virtual void cache(float ratio) = 0;

    // The greatest row id handed out: the next row gets last_id + 1. In memory only; opening the
    // column sets it to the greatest row id present.
    u64 last_id = 0;

    // ---- Queries of the declaration, for users of the library: tools/column_kind.cpp

    using question = bool() const;
    question is_type_int08, is_type_int16, is_type_int32, is_type_int64;
    question is_type_uint08, is_type_uint16, is_type_uint32, is_type_uint64;
    question is_type_float, is_type_double, is_type_string, is_type_date, is_type_time, is_type_fp,
        is_type_bin;
    question is_allow_repeat, is_allow_inc, is_allow_null;
    question is_range_full, is_range_ate_f, is_dis_ate_u, is_dis_ate_r;
    bool create_index();
};

// The operations take the lock themselves and reach the code of the column's type through
// tab_tables.h, which says what each returns.
struct tab_fd {
    adt::string::xstring path;  // database/table/column: the column's file names begin with it
    val_info vi;                // type of its values
    u64 type = 0;               // that type's place in every per-type table

    // Exclusive for every use of the column's files, even reading: reads change what is kept in
    // memory. The stores use it until they are closed.
    mutable std::shared_mutex lock;

    std::unique_ptr<type_fd> field;  // null until the column is open
    const void* unit = nullptr;      // the commit unit that it has joined

    adt::string::xstring_view name() const;

    // Prints that a column of that name and type can't hold the value, whatever its rows are.
    static bool refuse(const adt::string::xstring_view& name, val_info type, const val& v);
    // Prints that a unique column already has the value.
    bool refuse_repeat(const adt::string::xstring_view& table, const val& v) const;

    // ---- The whole column

    struct stores {
        disk_adt::node_store* rows;
        index_files* idx;
    };

    bool open(u64 type_index, disk_adt::journal& log, const fd_opt& opt, u16 cache_level);
    std::unique_ptr<column_builder> builder() const;  // of new content
    stores files();
    void reload();
    u64 size();

    // ---- Rows. Values are converted to the column's type; false for one that doesn't fit.

    bool insert(const val& v);
    bool undo_insert();
    bool update(u64 id, const val& v);
    bool reinsert(u64 id, const val& v);
    bool update_rows(const row_order& rows, const dataset::col& values);
    bool delete_rows(const adt::vector<u64>& ids);

    // ---- Reading

    bool select(op_type op, const val& a, const val& b, adt::vector<u64>& out);
    bool select_few(const bounds<val>& within, portion wanted, adt::vector<u64>& out);
    bool find_stretch(const bounds<val>& within, bool learn, row_stretch& out);
    bool read(u64 id, val& out);
    u64 read_rows(const row_order& rows, cells_at out);
};

}  // namespace vor::db::disk
