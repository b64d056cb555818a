#include "db/disk/commit_unit.h"

#include "db/disk/db.h"
#include "db/disk/tab_fd.h"
#include "disk_adt/frame_pool.h"
#include "disk_adt/journal.h"
#include "disk_adt/node_store.h"
#include "util/threshold.h"

namespace vor::db::disk {

namespace {

util::threshold checkpoint_bytes{"changes between two checkpoints", 32ul << 20, 300};
// Counting the bytes costs more than a row.
util::threshold rows_between_looks{"rows between two counts of changes", 1024, 1};

}  // namespace

struct commit_unit::work {
    struct member {
        tab_fd* column;
        u64 last_id;  // when it joined
    };

    db& database;
    work* around;  // the unit that this thread has open on another database
    disk_adt::damage_watch damage = {};
    u64 rows = 0;
    adt::vector<member> members = {};
    adt::vector<disk_adt::node_store*> stores = {};

    void join(tab_fd& column) {
        if (column.unit == this) return;
        const auto [rows_of, idx] = column.files();
        for (disk_adt::node_store* store : {rows_of, idx->store()}) {
            if (!store) continue;
            stores.push_back(store);
            store->begin_op();
        }
        idx->begin_op();
        members.push_back({&column, column.field->last_id});
        column.unit = this;
    }

    void leave() {
        for (const member& m : members) m.column->unit = nullptr;
        members.size = stores.size = 0;
    }

    // The trees find their roots in the stores; the last ids are kept nowhere else. Must not
    // allocate: this also runs when memory has run out.
    void restore() {
        for (const member& m : members) {
            m.column->field->last_id = m.last_id;
            m.column->files().idx->rows_taken_back();
        }
        leave();
    }

    void drop() {
        if (stores.size) database.journal().drop(stores.data, stores.size);
        restore();
    }

    bool commit() {
        if (damage.met()) {
            drop();
            return false;
        }
        if (members.size == 0) return true;
        if (!database.journal().commit(stores.data, stores.size)) {
            restore();
            return false;
        }
        leave();
        return true;
    }
};

commit_unit::work*& commit_unit::innermost() {
    static thread_local work* open = nullptr;
    return open;
}

commit_unit::work* commit_unit::find(const db& database) {
    work* at = innermost();
    while (at && &at->database != &database) at = at->around;
    return at;
}

commit_unit::commit_unit(db& database) : shared(find(database)), outermost(!shared) {
    if (outermost) {
        shared = innermost() = new work{database, innermost()};
    }
}

commit_unit::~commit_unit() {
    if (!outermost) return;
    shared->drop();
    if (disk_adt::frame_pool::is_full()) shared->database.journal().make_room(nullptr);
    innermost() = shared->around;
    delete shared;
}

void commit_unit::join(tab_fd& column) {
    shared->join(column);
}

void commit_unit::join(const adt::vector<tab_fd*>& columns) {
    for (tab_fd* column : columns) shared->join(*column);
}

bool commit_unit::commit() {
    return !outermost || shared->commit();
}

bool commit_unit::checkpoint(u64 rows) {
    shared->rows += rows;
    if (shared->rows < rows_between_looks) return true;
    shared->rows = 0;
    const adt::vector<disk_adt::node_store*>& stores = shared->stores;
    return shared->database.journal().gathered(stores.data, stores.size) < checkpoint_bytes ||
           shared->commit();
}

bool commit_unit::settle(const db& database) {
    work* open = find(database);
    return !open || open->commit();
}

void commit_unit::overlook_damage(const db& database) {
    if (work* open = find(database)) open->damage = {};
}

}  // namespace vor::db::disk
