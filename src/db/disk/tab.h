// One table: a directory with a catalogue and the files of its columns.
//
// Rows are not stored as records. Every column holds its own {row id, value} entries, and a row is
// what carries the same row id in all of them. Columns are visited in the order of their names; the
// first one is the reference column, which answers for the whole table (count, last id, positions).
//
// The table takes the locks of its columns itself. Its own lock belongs to the statements that use
// it: shared to read, exclusive to change rows or columns.
//
// Operations answer false when they refuse, and the table is then as it was before. Every change of
// rows is a commit unit of its own or joins the one that is open (commit_unit.h).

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

// A column of every table, with the type u64: the row id. It isn't stored.
constexpr const char* row_id_name = "__id";

class tab {
public:
    // db makes, opens and destroys tables: see db::make_tab. A registered one must be there.
    tab(db& owner, const xstring& name, bool registered);
    tab(db& owner, const xstring& name, const xstring& fault);  // it can't be opened, only dropped
    ~tab();  // a table that was never registered takes its directory with it
    tab(const tab&) = delete;
    tab& operator=(const tab&) = delete;

    mutable util::fair_lock lock;
    std::mutex building;  // of whoever builds new files beside its columns; taken before any lock
                          // but the statement lock, or tried

    const xstring& name() const { return tab_name; }
    // False: one of its files can't be read. Whatever reads or changes the table is then refused;
    // it can be dropped, and so can the columns that are out of reach.
    bool is_open() const;
    bool can_be_used() const;  // the same, saying why not
    void close();

    // ---- Description

    u64 cols() const;
    u64 fields_name(name_list& out) const;                   // appends; answers the length of out
    bool is_exists_field(const xstring& column) const;       // row_id_name, too
    bool vi_of(const xstring& column, val_info& out) const;  // of row_id_name, too
    bool fields_info(dataset& out) const;  // a row {name, type, allow repeat} for each column

    // ---- Columns

    // Rows that the table holds already get the type's default value, or, in a unique column, 0, 1,
    // 2, ... False also when these can't be unique (dates; more rows than a small integer has
    // values).
    bool add_column(const xstring& column, val_info type, const fd_opt& opt);

    // Gives a new table the columns of a result set under these names, and its rows the ids 1, 2,
    // ... The columns allow repeats, and their types take all cells. False when one is NULL; the
    // table is of no use then.
    bool make_of(const dataset& from, const name_list& names);

    // Replaces a column by one of another type; its rows are filled as in a column that is added.
    bool alter_fd(const xstring& column, val_info type, const fd_opt& opt);
    bool rename_fd(const xstring& from, const xstring& to);
    bool drop_fd(const xstring& column);

    // ---- Rows

    // The columns that the values of an insert go to: looked up once for a whole statement.
    using row_target = adt::vector<tab_fd*>;

    // False unless the names are all columns of the table, each once.
    bool resolve(const name_list& names, row_target& out) const;

    // The rows stand one after the other, each with a value for every column of the target, which
    // is converted to its type. A NULL, a value that doesn't fit and a repeat in a unique column
    // refuse their row: nothing of it or behind it goes in. Answers how many rows did.
    // Many rows at once are faster than one by one.
    u64 insert_rows(const row_target& to, const adt::vector<val>& values);

    // The first rows of a table, gathered beside it and put in at once.
    class first_rows;

    // Row i of ids gets value i of each column; a shorter column repeats its last value. On false,
    // a unit that the caller has open must be dropped.
    bool update(const name_list& names, const adt::vector<dataset::col>& values,
                const id_list& ids);

    // Answers the length of the list, also when some of the rows didn't exist; 0 also when a write
    // failed.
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

    // Of the rows whose values lie within bounds so many as are wanted, in value order; out is
    // empty on entry. Answers whether these are all. When not, there can be fewer than wanted: it
    // never takes long.
    bool find_few(const xstring& column, const bounds<val>& within, portion wanted,
                  id_list& out) const;

    // The ids between which all rows lie whose values are within bounds, where the column's values
    // count up from row to row (tab_tables.h).
    bool find_stretch(const xstring& column, const bounds<val>& within, bool learn,
                      row_stretch& out) const;

    // Combine row ids; out is ascending, a and b may be sorted or emptied. sorted: both are
    // ascending already. An empty operand hands its partner over as it is.
    static void id_or(id_list& a, id_list& b, id_list& out, bool sorted);
    static void id_and(id_list& a, id_list& b, id_list& out, bool sorted);
    static void id_complement(id_list& a, id_list& b, id_list& out, bool sorted);  // a without b

    // ---- Reading rows. Rows come in the order of ids.

    // All columns, with their names.
    bool select_all_from_id(const id_list& ids, dataset& out) const;
    // The named columns; column names are left to the caller.
    bool select_from_id(const name_list& names, const id_list& ids, dataset& out) const;
    // The cells of one column. For a name that is no stored column (row_id_name, too) false, and a
    // NULL for each id.
    bool select_from_id(const xstring& column, const id_list& ids, adt::vector<val>& out) const;

    // ---- Files. hex: CSVS, whose text cells are written in hexadecimal.

    // Appends the records one by one; stops at the first that is refused.
    bool import_csv(const xstring& path, const xstring& separator, bool hex);
    // Replaces the whole content: builds beside it, then takes the table's lock for the exchange.
    // big: the file is read in the large pieces that the settings ask for, and messages differ.
    bool load_columns(const xstring& path, const xstring& separator, bool hex, bool big);
    // The statements that make this table again, under the given name.
    bool save_as_sql(const xstring& path, const xstring& table_name, bool overwrite) const;
    // Into a file that the caller finishes, and which tells errno when it failed.
    bool save_as_sql(util::new_file& to, const xstring& table_name) const;

    // ---- For programs of one's own: tools/tab.cpp

    bool select(const name_list& names, const xstring& column, op_type op, const val& a,
                const val& b, dataset& out) const;  // find_id, then select_from_id
    // One row: insert_rows, and the same new values for all rows. False when they were refused.
    bool insert_into(const name_list& names, const adt::vector<val>& values);
    bool update(const name_list& names, const adt::vector<val>& values, const id_list& ids);
    // Removes all rows at once; the next row gets row id 1. Closes and reopens the columns' files,
    // and takes the table's lock for that.
    bool truncate();
    static void id_sym_diff(id_list& a, id_list& b, id_list& out, bool sorted);  // in one of them
    void cache(const xstring& column, float ratio);  // loads top levels of its trees
    void clear();  // lets go of all columns; opening the database again brings them back

    // ---- The same for files: tools/tab_files.cpp

    bool save_as_csv(const xstring& path, const xstring& separator, bool overwrite) const;
    bool save_as_csvs(const xstring& path, const xstring& separator, bool overwrite) const;
    // Of texts, the lines aren't checked before the first row goes in.
    bool import_csv_from_str(const xstring& text, const xstring& separator);
    bool import_csvs_from_str(const xstring& text, const xstring& separator);
    // A load replaces all rows, an import the values of one column. Both exchange files: nobody
    // else may use the database meanwhile.
    bool load_bins(const name_list& names, const adt::vector<xstring>& paths);
    bool import_from(const xstring& path, const xstring& column);
    bool import_from(const adt::vector<val>& values, const xstring& column);
    bool import_from(std::FILE* entries, const xstring& column);

    // ---- Taking finished changes back, newest first, without a commit unit around all of them:
    // tools/tab_undo.cpp

    // Takes the newest n rows out. False when there were fewer.
    bool undo_insert(u64 n);
    // An update that hands out what undo_update needs; saved isn't touched on failure.
    bool update_for_trans(const name_list& names, const adt::vector<dataset::col>& values,
                          const id_list& ids, dataset& saved);
    bool undo_update(const dataset& saved);
    // saved: the rows as select_all_from_id gave them before they were deleted.
    bool undo_del(const dataset& saved);

private:
    friend class db;
    friend class large_change;

    // What the exchange of the table's files waits for: who uses the table, and who changes another
    // one, since the journal is flushed before. That can take long, so the table is locked last:
    // until then others change it, too. If somebody uses it just then, it is locked first, and
    // others only read it meanwhile.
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

    // Side by side: sorting and writing is most of a load. Answers how many were built before the
    // first that failed. They are on the device then: whoever waits for the exchange doesn't wait
    // for that, too.
    u64 build_all(const adt::vector<content>& contents) const;
    bool refuse_content(const content& not_built) const;  // says why

    // Puts what build_all has built in place, all or none: all columns of the table, whose rows
    // then have the ids that were built, up to last_id. The journal is flushed before.
    bool install(adt::vector<content>& contents, u64 last_id);

    bool import_rows(util::csv_rows& records, bool hex, const char* source);
    bool import_column(const xstring& column, auto give);
    bool save_rows(row_file& file) const;  // all of them, and closes it
    bool write_script(row_file& file, const xstring& table_name) const;

    bool misses_rows(tab_fd& column, const id_list& ids) const;
    void open_columns();
    void keep_in_step(u64 last_id);
    // last_id: the next row gets the same id in every column, also when newer rows were deleted.
    bool open_column(const xstring& column, const column_def& def, u64 last_id);

    // Changes slots and files of columns, all or nothing (catalogue.h). What stops half-way closes
    // all columns and opens them again.
    bool change_columns(catalogue_op code, const xstring& column,
                        const std::function<bool(u64 slot)>& work);
    void open_again(u64 last_id);

    void find_faults();  // which columns aren't open
    bool is_free(const xstring& column) const;
    bool can_add(const xstring& column, val_info type) const;
    bool add_built(const xstring& column, const column_def& def, column_builder& built,
                   u64 last_id);
    bool fill(column_builder& built, val_info type, bool repeat) const;

    // What every change of columns begins with: nothing of theirs may be left in the open unit or
    // in the journal when their files are closed.
    bool settle() const;

    using put_cell = bool (tab_fd::*)(u64 id, const val& v);
    bool write_back(const dataset& saved, const row_target& to, put_cell put);

    bool select_from_columns(const row_target& from, const id_list& ids, dataset& out) const;

    bool lasts() const;  // its changes wait for the device

    tab_fd* column_at(const xstring& column) const;  // null for an unknown name
    // Appends. False when one of the names is no column.
    bool columns_at(const name_list& names, row_target& out) const;
    tab_fd* reference() const;  // null when the table has no column
    xstring path_of_column(const xstring& column) const;
    u16 cache_level() const;

    db& owner;
    db::claim claimed;  // until the table is registered; given back when its files are gone
    xstring tab_name;
    xstring dir;
    adt::map<xstring, std::unique_ptr<tab_fd>> columns;
    std::unique_ptr<catalogue> meta;  // null when it couldn't be opened
    bool complete = true;             // every column is open
    bool is_interrupted = false;      // a change closed it, and it couldn't be opened again yet
    xstring fault;                    // what can't be read, and why
    bool registered;
};

// Its memory is bounded, and many rows take a fraction of the time that insert_rows needs. The
// table's columns must stay as they are until it ends.
class tab::first_rows {
public:
    // Like insert_rows, but a repeat in a unique column shows in install(), and the target must
    // always be the same. Nobody else may gather rows for the table meanwhile.
    u64 add(const row_target& to, const adt::vector<val>& values);

    // All or none. Takes the table's lock for it. False, too, when the table has had rows.
    bool install(tab& table);

private:
    adt::vector<content> contents;
    u64 rows = 0;
};

}  // namespace vor::db::disk
