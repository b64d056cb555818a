// The database: a directory with a catalogue of tables, one directory for each table, and the
// journal.
//
// One process opens a database at a time. Its locks belong to the statements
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

    mutable util::fair_lock lock;      // exclusive: nobody else uses a table
    mutable util::fair_lock changing;  // shared: for who changes rows. Exclusive: nobody does
    mutable util::fair_lock joining;   // shared: no table joins the database

    // False: the constructor has said why. Such an object holds no table and refuses every change.
    bool is_open() const;
    void close();  // takes the lock; the directory stays locked for other processes until the
                   // object ends
    const xstring& path() const { return dir; }

    // ---- Tables

    static constexpr u64 any_slot = ~u64{0};  // of the catalogue

    tab* tab_of(const xstring& name) const;  // null when there is none; lent
    bool is_exists_tab(const xstring& name) const;
    // Appends in name order; answers the length of out.
    u64 tables_name(adt::vector<xstring>& out) const;

    // A new table without columns, not yet part of the database: insert_tab registers it when it is
    // complete. Until then its end removes its files. Null when the name is taken or can't name a
    // directory.
    std::unique_ptr<tab> make_tab(const xstring& name);
    bool insert_tab(std::unique_ptr<tab> table, u64 slot = any_slot);
    bool drop_tab(const xstring& name);

    // ---- For programs of one's own: tools/db.cpp. Like creating and dropping, all but the count
    // needs the lock exclusively.

    u64 tab_count() const;
    bool clear_tabs();                                 // drops every table
    bool rename_tab(xstring from, const xstring& to);  // the table gets another tab object
    // New tables without columns: anywhere, or in this free slot of the catalogue.
    bool insert_tab(const xstring& name);
    bool insert_tab_at(u64 slot, const xstring& name);
    bool tab2md(u64 slot, const xstring& name);
    // A table for the time being: its files go when the database is closed.
    bool mem_itd(const xstring& name);
    bool tab2mem(const xstring& name);

    // ---- The same file: the table of that name does it (tab.h). False when there is none.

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

    // Where a database can be made whose tables this one takes over. The next opening removes what
    // is left there.
    xstring workshop() const;

    // For a database that is made there: no change waits for the device, until sync() has waited
    // for all of them.
    void sync_later();
    [[nodiscard]] bool sync();

    // Takes over the content of a database that was made there, and closes it; the old content then
    // lies in its place. Takes the lock of both; no table pointer stays valid. False: nothing was
    // exchanged, or the next opening does the rest; then this one is closed.
    bool exchange_with(db& other);

    // Takes over the other database's tables, all or none, and closes it. Takes the lock of both.
    // False also when there is a table of such a name already.
    bool take_tables(db& other);

    // What a failure has interrupted, and closed, can go on when the cause is over: somebody must
    // call go_on while no statement runs.
    bool is_interrupted() const { return interrupted; }
    void go_on();

    // What finished statements changed. When it wants_flush(), somebody must flush() it while no
    // statement changes anything.
    disk_adt::journal& journal();

private:
    friend class tab;

    // A name that a table which isn't registered yet has taken.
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
    // Changes a slot and a table's directory, all or nothing (catalogue.h). end_table: of the
    // object, when that stops half-way.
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
    mutable std::mutex names;         // of the tables, while one is looked up or comes
    adt::map<xstring, std::unique_ptr<tab>> tables;  // null: its name is claimed
    disk_adt::rec_file guard;                        // its lock keeps other processes out
    std::atomic<bool> interrupted = false;
};

}  // namespace vor::db::disk
