// The database: a directory with a catalogue of tables, one directory for each table, and the
// journal.
//
// Only one process at a time can open a database. Its locks are taken by the statements
// (db/sql/statement_locks.h).

#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "adt/map.h"
#include "adt/vector.h"
#include "adt/xstring.h"
#include "disk_adt/rec_file.h"
#include "util/fair_lock.h"

namespace vor::disk_adt {
class journal;
}

namespace vor::db::disk {

using adt::string::xstring;

class catalogue;
class tab;
enum class catalogue_op : u8;

class db {
public:
    // Opens or creates the directory, after repairing what an earlier process left unfinished.
    explicit db(const xstring& path);
    ~db();
    db(const db&) = delete;
    db& operator=(const db&) = delete;

    mutable util::fair_lock lock;      // exclusive: nothing else uses a table
    mutable util::fair_lock changing;  // shared: to change rows or make a table. Exclusive: neither
    mutable util::fair_lock joining;   // shared: no table joins the database

    // False: the constructor has printed why. Such an object has no tables and refuses all changes.
    bool is_open() const;
    void close();  // takes the lock; other processes stay locked out until the object is destroyed
    const xstring& path() const { return dir; }

    // ---- Tables

    static constexpr u64 any_slot = ~u64{0};  // of the catalogue

    tab* tab_of(const xstring& name) const;  // null if there is none; the database owns it
    bool is_exists_tab(const xstring& name) const;
    // Appends in name order; returns the length of out.
    u64 tables_name(adt::vector<xstring>& out) const;

    // A new table without columns, not yet part of the database: insert_tab registers it when it is
    // complete. Until then, destroying it removes its files. Null if the name is taken or can't
    // name a directory.
    std::unique_ptr<tab> make_tab(const xstring& name);
    bool insert_tab(std::unique_ptr<tab> table, u64 slot = any_slot);
    bool drop_tab(const xstring& name);

    // ---- For users of the library: tools/db.cpp. Hold the lock exclusively for all but tab_count,
    // as for drop_tab.

    u64 tab_count() const;
    bool clear_tabs();                                 // drops every table
    bool rename_tab(xstring from, const xstring& to);  // the table gets another tab object
    // New tables without columns: in any free slot of the catalogue, or in this one.
    bool insert_tab(const xstring& name);
    bool insert_tab_at(u64 slot, const xstring& name);
    bool tab2md(u64 slot, const xstring& name);
    // A temporary table: its files are removed when the database is closed.
    bool mem_itd(const xstring& name);
    bool tab2mem(const xstring& name);

    // ---- Also in tools/db.cpp: calls the table of that name (tab.h). False if there is none.
    // truncate_tab and load_tab_from_csv acquire the lock themselves: don't hold it, even shared.

    bool truncate_tab(const xstring& name);
    bool import_tab_from_csv(const xstring& name, const xstring& file, const xstring& separator,
                             bool hex);
    bool load_tab_from_csv(const xstring& name, const xstring& file, const xstring& separator,
                           bool hex, bool big);
    bool save_tab(const xstring& name, const xstring& file, bool overwrite);

    // ---- The whole database

    // One compressed archive with a script for each table. all_read is called when the tables may
    // change again: compressing takes most of the time.
    bool backup(const xstring& file, bool overwrite, const std::function<void()>& all_read = {});

    // Where to build a database whose tables this one then takes over. The next opening removes
    // what is left there.
    xstring workshop() const;

    // For a database that is built there: no change waits for the device until sync(), which waits
    // for all.
    void sync_later();
    [[nodiscard]] bool sync();

    // Takes over the content of a database that was built there, and closes it; the old tables then
    // lie there instead. Takes both locks; all table pointers become invalid. False: nothing was
    // exchanged, or the next opening completes the exchange; this database is then closed.
    bool exchange_with(db& other);

    // Takes over the other database's tables, all or none, and closes it. Takes both locks. Also
    // false if a table of the same name exists already.
    bool take_tables(db& other);

    // Whether a failure has interrupted a change or closed tables. go_on() retries; call it while
    // no statement runs.
    bool is_interrupted() const { return interrupted; }
    void go_on();

    // Holds the changes of finished statements. When it wants_flush(), call flush() while no
    // statement changes anything.
    disk_adt::journal& journal();

private:
    friend class tab;

    // Reserves the name of a table that isn't registered yet.
    class claim {
    public:
        claim() = default;
        claim(db& database, const xstring& name);
        ~claim();
        claim(claim&& other) noexcept { *this = std::move(other); }
        claim& operator=(claim&& other) noexcept;

        explicit operator bool() const { return owner; }
        void keep() { owner = nullptr; }

    private:
        db* owner = nullptr;
        xstring name;
    };

    bool open();
    bool keep_others_out();
    // Changes a slot and a table's directory, all or nothing (catalogue.h). end_table destroys the
    // table object if that stops half-way.
    bool change_tables(catalogue_op code, const xstring& name,
                       const std::function<bool(u64 slot)>& work, std::function<void()> end_table,
                       u64 slot = any_slot);
    void remove_unfinished();
    bool open_tables();  // false: some of them can't be used
    std::unique_ptr<tab> open_tab(const xstring& name, claim taken);
    bool close_tables();
    bool finish_exchange();
    bool is_free(const xstring& table) const;

    xstring dir;
    std::unique_ptr<disk_adt::journal> log;
    std::unique_ptr<catalogue> meta;  // null while the database is closed
    mutable std::mutex names;         // guards tables while one is looked up or added
    adt::map<xstring, std::unique_ptr<tab>> tables;  // null: its name is claimed
    disk_adt::rec_file guard;                        // its lock keeps other processes out
    std::atomic<bool> interrupted = false;
};

}  // namespace vor::db::disk
