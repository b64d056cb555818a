#include "db/disk/db.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <new>

#include "db/disk/catalogue.h"
#include "db/disk/column_files.h"
#include "db/disk/commit_unit.h"
#include "db/disk/tab.h"
#include "disk_adt/journal.h"
#include "util/new_file.h"
#include "util/refuse.h"

namespace vor::db::disk {

namespace {

// Every column keeps several files open. Exceeding the file size limit must be a failed write, not
// the end of the process.
void prepare_for_files() {
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit files;
    if (::getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur == files.rlim_max) return;
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
}

bool refuse_to_open(const xstring& fault) {
    return util::refuse("%.*s: the database is not open.\n", fault);
}

// Once the directory of the other database has this name, its content replaces this one's, whatever
// happens: opening completes the exchange.
xstring restored_in(const xstring& dir) {
    return path_of(dir, "meta.restored");
}

// The directories that have a usable table name and fulfil the condition.
template <class condition>
adt::vector<xstring> tables_in(const xstring& dir, condition holds) {
    adt::vector<xstring> found;
    const dir_handle handle(::opendir(dir.data));
    while (const dirent* entry = handle ? ::readdir(handle.get()) : nullptr) {
        if (usable_table_name(entry->d_name) && holds(path_of(dir, entry->d_name)))
            found.push_back(entry->d_name);
    }
    return found;
}

adt::vector<xstring> finished_tables(const xstring& dir) {
    return tables_in(
        dir, [](const xstring& path) { return catalogue::exists(path) && !is_unfinished(path); });
}

bool can_go(const xstring& dir, const xstring& table) {
    const xstring path = path_of(dir, table);
    return !usable_table_name(table) || (can_be_emptied(path) && can_be_moved(path)) ||
           errno == ENOENT || util::report_errno(path);
}

// How the repair of the catalogue moves and removes a table's directory.
struct tables_of_dir final : catalogue::owner {
    explicit tables_of_dir(const xstring& directory) : dir(directory) {}

    bool move_files(const xstring& from, const xstring& to) override {
        return !usable_table_name(from) || !usable_table_name(to) ||
               rename_if_there(path_of(dir, from), path_of(dir, to));
    }
    // What can't be removed now is removed at the next opening.
    bool remove_files(const xstring& name) override {
        if (!usable_table_name(name)) return true;
        const xstring path = path_of(dir, name);
        mark_unfinished(path, true);
        return remove_tree(path) || is_unfinished(path);
    }

    const xstring& dir;
};

}  // namespace

db::db(const xstring& path) : dir(path), log(std::make_unique<disk_adt::journal>()) {
    const std::unique_lock hold(lock);
    prepare_for_files();
    if (!open()) return;
    remove_tree(workshop());
    remove_unfinished();
    open_tables();
}

// Removes tables that a killed process had not registered yet, or had dropped.
void db::remove_unfinished() {
    util::remove_temporaries(dir);
    for (const xstring& name : tables_in(dir, is_unfinished))
        if (!meta->find(name) && !tables.find(name)) remove_tree(path_of(dir, name));
}

db::~db() {
    close();
}

bool db::is_open() const {
    return meta != nullptr;
}

disk_adt::journal& db::journal() {
    return *log;
}

bool db::open() {
    auto slots = std::make_unique<catalogue>(dir, 0);
    const bool made = catalogue::exists(dir) || errno != ENOENT;
    adt::vector<xstring> found;
    if (!made || catalogue::is_cut(dir)) found = finished_tables(dir);
    // A process killed in here may have left an empty catalogue.
    const bool fresh = !made || (catalogue::is_cut(dir) && found.size == 0);
    if (fresh) {
        if (::mkdir(dir.data, 0775) != 0 && errno != EEXIST)
            return refuse_to_open(dir + ": " + std::strerror(errno));
        if (!slots->create(found)) return refuse_to_open(slots->failure());
        if (found.size) std::printf("%s/meta is rebuilt from the tables' directories.\n", dir.data);
    }
    if (!keep_others_out() || !finish_exchange()) return false;
    remove_tree(restored_in(dir));
    if (!log->open(path_of(dir, "meta.undo.log")))
        return util::refuse(
            "the database '%.*s' is not open: recovering its last statements failed.\n", dir);
    tables_of_dir files(dir);
    if (!fresh && !slots->open(files)) return refuse_to_open(slots->failure());
    meta = std::move(slots);
    return true;
}

// Opening repairs from the undo logs and removes them: that would damage a database in use.
bool db::keep_others_out() {
    const xstring file = path_of(dir, "meta");
    if (guard.is_open() && guard.lock(file)) return true;  // unless a restore has replaced it
    if (!guard.open(file, disk_adt::rec_file::mode::existing))
        return refuse_to_open(file + ": " + std::strerror(errno));
    errno = 0;
    if (guard.lock(file)) return true;
    const int reason = errno;
    guard.close();
    // Some network file systems have no locks.
    if (reason == ENOSYS || reason == EOPNOTSUPP || reason == ENOLCK)
        return refuse_to_open(file + " can't be locked: " + std::strerror(reason));
    return util::refuse("the database '%.*s' is in use by another process.\n", dir);
}

bool db::open_tables() {
    bool all = true;
    // state: true, or why the table can't be used.
    const auto add = [&](const xstring& name, auto state) {
        if (tables.find(name)) return;
        auto table = std::make_unique<tab>(*this, name, state);
        all &= table->is_open();
        tables.insert_or_assign(name) = std::move(table);
    };
    for (const catalogue::slot& slot : meta->used()) add(slot.name, true);
    // The catalogue has lost these: they must not be ignored.
    for (const xstring& name : finished_tables(dir))
        add(name, path_of(dir, "meta") + " doesn't list it");
    return all;
}

void db::close() {
    const std::unique_lock hold(lock);
    close_tables();
}

// False: what couldn't be written out stays in the journal for the next opening.
bool db::close_tables() {
    if (!meta) return true;
    if (commit_unit::settle(*this)) (void)log->flush();
    tables.clear();
    meta.reset();
    return log->close();
}

db::claim::claim(db& database, const xstring& wanted) : name(wanted) {
    const std::lock_guard hold(database.names);
    if (database.tables.find(name)) return;
    database.tables.insert_or_assign(name);
    owner = &database;
}

db::claim::~claim() {
    if (!owner) return;
    const std::lock_guard hold(owner->names);
    owner->tables.erase(name);
}

db::claim& db::claim::operator=(claim&& other) noexcept {
    std::swap(owner, other.owner);
    name.swap(other.name);
    return *this;
}

tab* db::tab_of(const xstring& name) const {
    const std::lock_guard hold(names);
    const auto at = tables.find(name);
    return at ? at->value.second.get() : nullptr;
}

bool db::is_exists_tab(const xstring& name) const {
    return tab_of(name) != nullptr;
}

u64 db::tables_name(adt::vector<xstring>& out) const {
    const std::lock_guard hold(names);
    for (auto at = tables.begin(); at; at = tables.next(at)) {
        if (at->value.second) out.push_back(at->value.first);
    }
    return out.size;
}

// Whether a new table's directory can be made. Removes what an interrupted create left there.
bool db::is_free(const xstring& table) const {
    const xstring path = path_of(dir, table);
    if (is_unfinished(path)) return remove_tree(path) || util::report_errno(path);
    return ::rmdir(path.data) == 0 || errno == ENOENT ||
           util::refuse("%.*s already exists, but belongs to no table: move it away first.\n",
                        path);
}

std::unique_ptr<tab> db::make_tab(const xstring& name) {
    if (!is_open() || !usable_table_name(name)) return nullptr;
    claim taken(*this, name);
    if (!taken || !is_free(name)) return nullptr;
    return open_tab(name, std::move(taken));
}

std::unique_ptr<tab> db::open_tab(const xstring& name, claim taken) {
    auto table = std::make_unique<tab>(*this, name, false);
    table->claimed = std::move(taken);
    if (!table->is_open()) return nullptr;
    return table;
}

bool db::change_tables(catalogue_op code, const xstring& name,
                       const std::function<bool(u64 slot)>& work, std::function<void()> end_table,
                       u64 slot) {
    tables_of_dir files(dir);
    files.lasts = log->lasts;
    files.close_files = std::move(end_table);
    const bool done = meta->change(code, name, files, work, slot);
    if (done) commit_unit::overlook_damage(*this);
    if (meta->is_half_way()) interrupted = true;
    return done;
}

void db::go_on() {
    if (!is_open() || !interrupted.exchange(false)) return;
    const util::muted quiet;  // the reasons were printed before
    try {
        tables_of_dir files(dir);
        if (!meta->go_on(files)) interrupted = true;
        remove_unfinished();
        for (auto at = tables.begin(); at; at = tables.next(at)) {
            tab* const table = at->value.second.get();
            if (table && table->is_interrupted) table->open_again(0);
        }
    } catch (const std::bad_alloc&) {
        interrupted = true;
    }
}

bool db::insert_tab(std::unique_ptr<tab> table, u64 slot) {
    if (!is_open() || !table || !table->claimed || !commit_unit::settle(*this)) return false;
    const std::unique_lock one_at_a_time(joining);
    const xstring name = table->name(), path = path_of(dir, name);
    const auto write = [&](u64 free) { return meta->write(free, name, nullptr); };
    const auto end_table = [&] { table.reset(); };
    if (!change_tables(catalogue_op::make, name, write, end_table, slot)) return false;
    table->registered = true;
    mark_unfinished(path, false);
    table->claimed.keep();
    const std::lock_guard hold(names);
    tables.find(name)->value.second = std::move(table);
    return true;
}

bool db::drop_tab(const xstring& name) {
    tab* table = tab_of(name);
    if (!table || !can_go(dir, name) || !commit_unit::settle(*this) || !log->flush()) return false;
    const auto remove = [&] {
        if (table->registered) mark_unfinished(path_of(dir, name), true);
        table->registered = false;
        return tables.erase(name);  // with its directory
    };
    if (!meta->find(name)) return remove();
    return change_tables(
        catalogue_op::drop, name, [&](u64 slot) { return meta->clear(slot) && remove(); },
        [&] { tables.erase(name); });
}

xstring db::workshop() const {
    return path_of(dir, "meta.temp");
}

void db::sync_later() {
    log->lasts = false;
}

bool db::sync() {
    if (!commit_unit::settle(*this) || !log->flush()) return false;
    log->lasts = true;
    adt::vector<xstring> all;
    all.push_back(dir);
    for (auto at = tables.begin(); at; at = tables.next(at))
        all.push_back(path_of(dir, at->value.first));
    return sync_files(all, "") || util::report_errno(dir);
}

bool db::exchange_with(db& other) {
    const std::scoped_lock hold(lock, other.lock);
    if (!is_open() || !other.is_open()) return false;
    for (auto at = other.tables.begin(); at; at = other.tables.next(at)) {
        if (!tables.find(at->value.first) && !is_free(at->value.first)) return false;
    }
    if (!can_be_moved(path_of(dir, "meta"))) return util::report_errno(dir);
    for (auto at = tables.begin(); at; at = tables.next(at))
        if (!can_go(dir, at->value.first)) return false;
    const xstring restored = restored_in(dir);
    const bool closed = close_tables();
    const bool other_closed = other.close_tables();
    other.guard.close();
    const bool decided =
        closed && other_closed &&
        ((remove_tree(restored) && std::rename(other.dir.data, restored.data) == 0) ||
         util::report_errno(restored));
    const auto open_again = [&] {
        try {
            tables.clear();
            return (is_open() || open()) && open_tables();
        } catch (const std::bad_alloc&) {
            return util::refuse("%.*s: it needs more memory than is free.\n", dir);
        }
    };
    // The first attempt is silent: the second may succeed.
    const auto opens_at_once = [&] {
        const util::muted quiet;
        return open_again();
    };
    if (!opens_at_once()) (void)open_again();
    return decided && is_open();
}

// Every step can be repeated after a kill. Moving the new catalogue comes last and completes it.
bool db::finish_exchange() {
    const xstring from = restored_in(dir), away = workshop();
    const auto synced = [&] { return sync_dir(from) && sync_dir(dir); };
    // A process may have ended before the last step was on the device.
    if (!catalogue::exists(from))
        return (errno == ENOENT && (disk_adt::file_is_missing(from) || synced())) ||
               refuse_to_open(from + ": " + std::strerror(errno));

    catalogue before(dir, 0), now(from, 0);
    tables_of_dir old_files(dir), new_files(from);
    disk_adt::rec_file next_guard;
    bool ok = synced() && before.open(old_files) && now.open(new_files) &&
              next_guard.open(path_of(from, "meta"), disk_adt::rec_file::mode::existing) &&
              next_guard.lock(path_of(from, "meta")) &&
              (::mkdir(away.data, 0775) == 0 || errno == EEXIST);
    // A directory that can't be moved, such as one from a container's image, is removed at once.
    const auto put_away = [&](const xstring& name) {
        const xstring old = path_of(dir, name);
        ok = ok && (rename_if_there(old, path_of(away, name)) || remove_tree(old));
    };
    // A damaged catalogue may hold a name that leads anywhere.
    for (const catalogue::slot& old : before.used())
        if (!now.find(old.name) && usable_table_name(old.name)) put_away(old.name);
    // What is in the way is put away, too. Other unknown directories stay: they may be copies.
    for (const catalogue::slot& table : now.used())
        if (disk_adt::file_exists(path_of(from, table.name))) put_away(table.name);
    for (const catalogue::slot& table : now.used())
        ok = ok && rename_if_there(path_of(from, table.name), path_of(dir, table.name));
    ok = ok && synced() && rename_if_there(path_of(from, "meta"), path_of(dir, "meta")) && synced();
    if (!ok) {
        util::report_errno(from);
        return util::refuse("the restore will be completed when the database is opened again.\n");
    }
    guard = std::move(next_guard);
    return true;
}

bool db::take_tables(db& other) {
    const std::scoped_lock hold(lock, other.lock);
    adt::vector<xstring> names;
    other.tables_name(names);
    for (const xstring& name : names)
        if (is_exists_tab(name)) return util::refuse("exists table named %.*s\n", name);
    if (!other.close_tables()) return false;
    const auto take = [&](const xstring& name) {
        try {
            claim taken(*this, name);
            const xstring made = path_of(other.dir, name);
            mark_unfinished(made, true);
            return taken && is_free(name) && std::rename(made.data, path_of(dir, name).data) == 0 &&
                   insert_tab(open_tab(name, std::move(taken)));
        } catch (const std::bad_alloc&) {
            return util::refuse("%.*s: it needs more memory than is free.\n", name);
        }
    };
    for (u64 i = 0; i < names.size; ++i) {
        if (take(names[i])) continue;
        while (i--) drop_tab(names[i]);
        return false;
    }
    return true;
}

}  // namespace vor::db::disk
