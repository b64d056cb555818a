// One table: a directory with a catalogue and the files of its columns.
//
// Rows are not stored as records. Every column holds its own {row id, value} entries; those with
// the same row id make up a row. Columns are visited in name order; the first is the reference
// column, which answers for the whole table (count, last id, positions).
//
// The table locks its columns itself. Its own lock is taken by the statements that use it: shared
// to read, exclusive to change rows or columns.
//
// Operations return false when they refuse; the table is then unchanged. Every change of rows is a
// commit unit of its own or joins the one that is open (commit_unit.h).

#pragma once

#include <cstdio>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "adt/map.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "db/dataset.h"
#include "db/disk/column_builder.h"
#include "db/disk/db.h"
#include "db/disk/fd_opt.h"
#include "db/disk/op_type.h"
#include "db/types.h"
#include "db/val.h"
#include "util/fair_lock.h"

namespace vor::util {
class csv_rows;
class new_file;
}  // namespace vor::util

namespace vor::db::disk {

using adt::string::xstring;

class catalogue;
class row_file;
enum class catalogue_op : u8;
struct column_def;
struct tab_fd;

using id_list = adt::vector<u64>;        // row ids
using name_list = adt::vector<xstring>;  // column names

// The row id as a column of every table, with the type u64. It isn't stored.
constexpr const char* row_id_name = "__id";

class tab {
public:
    // db makes, opens and destroys tables: see db::make_tab. A registered one must exist on disk.
    tab(db& owner, const xstring& name, bool registered);
    tab(db& owner, const xstring& name, const xstring& fault);  // it can't be opened, only dropped
    ~tab();  // removes the table's directory unless it is registered
    tab(const tab&) = delete;
    tab& operator=(const tab&) = delete;

    mutable util::fair_lock lock;
    std::mutex building;  // held to build new files beside its columns. Wait for it only while
                          // holding at most the statement lock and db::lock, both shared

    const xstring& name() const { return tab_name; }
    // False if one of its files can't be read. Reads and changes are then refused; the table can
    // still be dropped, and so can the columns that aren't open.
    bool is_open() const;
    bool can_be_used() const;  // the same, printing why not
    void close();

    // ---- Description

    u64 cols() const;
    u64 fields_name(name_list& out) const;                   // appends; returns the length of out
    bool is_exists_field(const xstring& column) const;       // also for row_id_name
    bool vi_of(const xstring& column, val_info& out) const;  // also for row_id_name
    bool fields_info(dataset& out) const;  // a row {name, type, allow repeat} for each column

    // ---- Columns

    // Existing rows get the type's default value or, in a unique column, 0, 1, 2, ... Also false if
    // these can't be unique (dates; more rows than a small integer has values).
    bool add_column(const xstring& column, val_info type, const fd_opt& opt);

    // Gives a new table the rows of a result set, with the ids 1, 2, ..., and its columns, under
    // these names. The columns allow repeats, and their types hold every cell. False if a cell is
    // NULL; the table is useless then.
    bool make_of(const dataset& from, const name_list& names);

    // Replaces a column by one of another type, filled as by add_column.
    bool alter_fd(const xstring& column, val_info type, const fd_opt& opt);
    bool rename_fd(const xstring& from, const xstring& to);
    bool drop_fd(const xstring& column);

    // ---- Rows

    // The target columns of an insert, looked up once for a statement.
    using row_target = adt::vector<tab_fd*>;

    // False unless the names are exactly the table's columns, each once.
    bool resolve(const name_list& names, row_target& out) const;

    // Values come row by row, one for each target column, and are converted to its type. A NULL, a
    // value that doesn't fit or a repeat in a unique column refuses its row: neither that row nor
    // any after it is inserted. Returns the number of rows inserted. Many rows at once are faster
    // than one by one.
    u64 insert_rows(const row_target& to, const adt::vector<val>& values);

    // The first rows of a table: collected beside it, then inserted all at once.
    class first_rows;

    // Row i of ids gets value i of each column; a shorter column repeats its last value. On false,
    // the caller must drop any commit unit that it has open.
    bool update(const name_list& names, const adt::vector<dataset::col>& values,
                const id_list& ids);

    // Returns the length of the list, even if some of the rows didn't exist; 0 on failure.
    u64 del(const id_list& ids);

    // ---- Finding rows

    u64 rows() const;
    u64 now_id() const;  // the last row id handed out
    bool all_id(id_list& out) const;

    // Row ids that fulfil a condition on a column. Value operands must have the column's type. Ids
    // come in value order, then row-id order. False when nothing is found, with out untouched. On
    // row_id_name only eq works; it appends.
    bool find_id(const xstring& column, op_type op, const val& a, const val& b, id_list& out) const;
    // The same on the reference column: for conditions by position.
    bool find_range_id(op_type op, const val& a, const val& b, id_list& out) const;

    // Some of the rows with values within bounds, in value order; out is empty on entry. Returns
    // whether these are all. If not, there can be fewer than wanted, since the time is bounded.
    bool find_few(const xstring& column, const bounds<val>& within, portion wanted,
                  id_list& out) const;

    // For a column whose values ascend from row to row: the range of ids that contains every row
    // with a value within bounds (tab_tables.h).
    bool find_stretch(const xstring& column, const bounds<val>& within, bool learn,
                      row_stretch& out) const;

    // Combine row ids; a and b may be sorted or emptied. sorted: both are ascending already. out is
    // ascending, unless one operand is empty: the other may then be passed on as it is.
    static void id_or(id_list& a, id_list& b, id_list& out, bool sorted);
    static void id_and(id_list& a, id_list& b, id_list& out, bool sorted);
    static void id_complement(id_list& a, id_list& b, id_list& out, bool sorted);  // a without b

    // ---- Reading rows. Rows come in the order of ids.

    // All columns, with their names.
    bool select_all_from_id(const id_list& ids, dataset& out) const;
    // The named columns; out.names is left to the caller.
    bool select_from_id(const name_list& names, const id_list& ids, dataset& out) const;
    // The cells of one column. If no such column is stored (row_id_name isn't): false, and a NULL
    // for each id.
    bool select_from_id(const xstring& column, const id_list& ids, adt::vector<val>& out) const;

    // ---- Files. hex: CSVS, whose text cells are written in hexadecimal.

    // Appends the records one by one; stops at the first that is refused.
    bool import_csv(const xstring& path, const xstring& separator, bool hex);
    // Replaces the whole content: builds beside the old one, then takes the table's lock for the
    // exchange. big: reads in the large blocks that the settings ask for; messages differ.
    bool load_columns(const xstring& path, const xstring& separator, bool hex, bool big);
    // Writes the statements that recreate this table, under the given name.
    bool save_as_sql(const xstring& path, const xstring& table_name, bool overwrite) const;
    // The same into a file that the caller finishes. If it isn't whole then, errno says why.
    bool save_as_sql(util::new_file& to, const xstring& table_name) const;

    // ---- For users of the library: tools/tab.cpp

    bool select(const name_list& names, const xstring& column, op_type op, const val& a,
                const val& b, dataset& out) const;  // find_id, then select_from_id
    // insert_rows for one row, and update with the same new values for all rows. False if refused.
    bool insert_into(const name_list& names, const adt::vector<val>& values);
    bool update(const name_list& names, const adt::vector<val>& values, const id_list& ids);
    // Removes all rows at once; the next row gets row id 1. Closes and reopens the columns' files,
    // and takes the table's lock for that.
    bool truncate();
    static void id_sym_diff(id_list& a, id_list& b, id_list& out, bool sorted);  // in exactly one
    void cache(const xstring& column, float ratio);  // loads top levels of its trees
    void clear();  // closes all columns until the database is opened again

    // ---- The same for files: tools/tab_files.cpp

    bool save_as_csv(const xstring& path, const xstring& separator, bool overwrite) const;
    bool save_as_csvs(const xstring& path, const xstring& separator, bool overwrite) const;
    // Unlike a file, a text isn't checked before its first row is inserted.
    bool import_csv_from_str(const xstring& text, const xstring& separator);
    bool import_csvs_from_str(const xstring& text, const xstring& separator);
    // A load replaces all rows, an import the values of one column. Both exchange files: nothing
    // else may use the database meanwhile.
    bool load_bins(const name_list& names, const adt::vector<xstring>& paths);
    bool import_from(const xstring& path, const xstring& column);
    bool import_from(const adt::vector<val>& values, const xstring& column);
    bool import_from(std::FILE* entries, const xstring& column);

    // ---- Undoing finished changes, newest first, without a commit unit around all of them:
    // tools/tab_undo.cpp

    // Removes the newest n rows. False if there were fewer.
    bool undo_insert(u64 n);
    // An update that saves what undo_update needs; saved isn't touched on failure.
    bool update_for_trans(const name_list& names, const adt::vector<dataset::col>& values,
                          const id_list& ids, dataset& saved);
    bool undo_update(const dataset& saved);
    // saved: the rows as select_all_from_id gave them before they were deleted.
    bool undo_del(const dataset& saved);

private:
    friend class db;
    friend class large_change;

    // Locks for exchanging the table's files: nothing else may use the table, or change another
    // one, as the journal is flushed first. Waiting for other changes can take long, so the table
    // is locked last and can be changed until then. If it is in use at that moment, it is locked
    // first, and others can only read it meanwhile.
    struct exchange_locks {
        explicit exchange_locks(const tab& table)
            : using_database(table.owner.lock), nobody_changes(table.owner.changing) {
            nobody_else = std::unique_lock(table.lock, std::try_to_lock);
            if (nobody_else) return;
            nobody_changes.unlock();
            nobody_else.lock();
            util::fair_lock::with_readers(table.lock).end_with(nobody_changes);
        }

        std::shared_lock<util::fair_lock> using_database;
        std::unique_lock<util::fair_lock> nobody_else;
        std::unique_lock<util::fair_lock> nobody_changes;
    };

    // New content for a column, built beside its files (column_builder.h).
    struct content {
        tab_fd* column;
        std::unique_ptr<column_builder> built;
    };

    // Builds in parallel: sorting and writing take most of a load. Returns how many were built
    // before the first that failed. Syncs the new files, so that the exchange needn't wait for
    // that.
    u64 build_all(const adt::vector<content>& contents) const;
    bool refuse_content(const content& not_built) const;  // says why

    // Puts what build_all has built in place, all or none, and makes last_id the last row id of
    // every column of the table. Flushes the journal first.
    bool install(adt::vector<content>& contents, u64 last_id);

    bool import_rows(util::csv_rows& records, bool hex, const char* source);
    bool import_column(const xstring& column, auto give);
    bool save_rows(row_file& file) const;  // all of them, and closes it
    bool write_script(row_file& file, const xstring& table_name) const;

    bool misses_rows(tab_fd& column, const id_list& ids) const;
    void open_columns();
    void keep_in_step(u64 last_id);
    // last_id keeps the next row's id the same in every column, even if newer rows were deleted.
    bool open_column(const xstring& column, const column_def& def, u64 last_id);

    // Changes slots and files of columns, all or nothing (catalogue.h). A change that stops
    // half-way closes all columns and opens them again.
    bool change_columns(catalogue_op code, const xstring& column,
                        const std::function<bool(u64 slot)>& work);
    void open_again(u64 last_id);

    void find_faults();  // which columns aren't open
    bool is_free(const xstring& column) const;
    bool can_add(const xstring& column, val_info type) const;
    bool add_built(const xstring& column, const column_def& def, column_builder& built,
                   u64 last_id);
    bool fill(column_builder& built, val_info type, bool repeat) const;

    // To be called before files of columns are closed, replaced or renamed: neither the open unit
    // nor the journal may then still hold changes of them.
    bool settle() const;

    using put_cell = bool (tab_fd::*)(u64 id, const val& v);
    bool write_back(const dataset& saved, const row_target& to, put_cell put);

    bool select_from_columns(const row_target& from, const id_list& ids, dataset& out) const;

    bool lasts() const;  // whether its changes are synced

    tab_fd* column_at(const xstring& column) const;  // null for an unknown name
    // Appends. False when one of the names is no column.
    bool columns_at(const name_list& names, row_target& out) const;
    tab_fd* reference() const;  // null when the table has no column
    xstring path_of_column(const xstring& column) const;
    u16 cache_level() const;

    db& owner;
    db::claim claimed;  // on its name, until it is registered or its files are gone
    xstring tab_name;
    xstring dir;
    adt::map<xstring, std::unique_ptr<tab_fd>> columns;
    std::unique_ptr<catalogue> meta;  // null when it couldn't be opened
    bool complete = true;             // every column is open
    bool is_interrupted = false;      // a change closed it, and it couldn't be opened again yet
    xstring fault;                    // what can't be read, and why
    bool registered;
};

// Uses bounded memory and, for many rows, a fraction of the time of insert_rows. The table's
// columns must not change during its lifetime.
class tab::first_rows {
public:
    // Like insert_rows, but a repeat in a unique column is only found by install(), and the target
    // must always be the same. Nothing else may collect rows for the table meanwhile.
    u64 add(const row_target& to, const adt::vector<val>& values);

    // All or none. Takes the table's lock. Also false if the table has had rows.
    bool install(tab& table);

private:
    adt::vector<content> contents;
    u64 rows = 0;
};

}  // namespace vor::db::disk
