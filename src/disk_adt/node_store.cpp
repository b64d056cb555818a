#include "disk_adt/node_store.h"

#include <stdio.h>
#include <string.h>

#include <algorithm>

#include "util/refuse.h"
#include "util/settings.h"

namespace vor::disk_adt {

constexpr u64 slot_len = sizeof(i64);

node_store::node_store(journal& log, const xstring& data_path, const xstring& free_path,
                       u64 rec_len)
    : log(log),
      records(log, data_path, rec_len, ~u64{0}),
      slots_left(log, free_path, slot_len, 0) {}

// ---- Opening and closing

std::unique_ptr<node_store> node_store::open_store(journal& log, const xstring& data_path,
                                                   const xstring& free_path, u64 rec_len) {
    if (rec_len < slot_len || rec_len > rec_store::max_rec_len) {
        util::refuse("%.*s: records of %lu bytes can't be stored.\n", data_path, rec_len);
        return nullptr;
    }
    std::unique_ptr<node_store> store(new node_store(log, data_path, free_path, rec_len));
    if (!store->reopen()) return nullptr;
    return store;
}

bool node_store::reopen() {
    if (is_open()) return true;
    if (!log.admits(data_path()) || !log.admits(free_path())) return false;
    // An old stack must never stand beside a new tree: it is emptied first.
    const bool new_tree = file_is_missing(data_path());
    if (!slots_left.open(new_tree || file_is_missing(free_path()))) return false;
    if (!records.open(new_tree)) {
        slots_left.close();
        return false;
    }
    is_damaged = false;
    if (root() != -1 && !records.holds(static_cast<u64>(root()))) {
        report_damage();
        records.close();
        slots_left.close();
        return false;
    }
    // A truncated stack holds fewer positions than its count says.
    slots_left.set_head(std::min(slots_left.head(), slots_left.end() / slot_len));
    slots_left.settle();
    slots_left.set_share(util::write_cache_count);
    keep_levels(levels);
    log.enter(this);
    return true;
}

bool node_store::close() {
    if (!is_open()) return true;
    drop();
    const bool in_journal = records.number || slots_left.number;
    if (in_journal && !log.flush(this)) return false;
    {
        const std::lock_guard nobody_makes_room(log.lock);
        if (!records.flush() || !slots_left.flush()) return false;
    }
    let_go();
    return true;
}

void node_store::follow_files(const xstring& data_path, const xstring& free_path) {
    records.follow_file(data_path);
    slots_left.follow_file(free_path);
}

node_store::~node_store() {
    if (close()) return;
    // The journal may hold what the files lack.
    if (records.number || slots_left.number) log.stuck = true;
    let_go();
}

void node_store::let_go() {
    log.leave(this);
    records.close();
    slots_left.close();
}

// ---- Memory

void node_store::keep_levels(u64 n) {
    levels = n;
    records.set_share(util::write_cache_count + (u64{1} << std::min<u64>(n, 40)));
}

void node_store::used_under(std::shared_mutex& lock) {
    const std::lock_guard hold(log.lock);
    users = &lock;
}

bool node_store::sweep(u64 most) {
    return records.sweep(most) || slots_left.sweep(most);
}

void node_store::trim() {
    records.trim();
    slots_left.trim();
}

// ---- Operations

void node_store::begin() {
    records.begin();
    slots_left.begin();
    if (!is_open()) fail();
}

bool node_store::end_op() {
    if (!depth) return true;
    if (depth > 1) {
        --depth;
        return !has_failed();
    }
    node_store* const self = this;
    return log.commit(&self, 1);
}

void node_store::settle() {
    records.settle();
    slots_left.settle();
    depth = 0;
}

void node_store::drop() {
    if (!depth) return;
    records.drop();
    slots_left.drop();
    depth = 0;
}

void node_store::report_damage() {
    ++damage_watch::count;
    if (!is_damaged) printf("%s: damaged.\n", data_path().data);
    is_damaged = true;
    fail();
}

// ---- Slots

i64 node_store::free_at(u64 k) {
    i64 pos;
    memcpy(&pos, slots_left.view(k * slot_len), sizeof pos);
    return pos;
}

// Drops whatever a damaged stack holds in place of positions.
i64 node_store::next_free() {
    for (; free_count(); (void)take_free()) {
        const i64 pos = free_at(free_count() - 1);
        if (records.holds(static_cast<u64>(pos))) return pos;
    }
    return -1;
}

i64 node_store::alloc(const void* record) {
    const i64 pos = next_free();
    if (pos == -1) return append(record);
    slots_left.set_head(free_count() - 1);
    memcpy(edit(pos), record, rec_len());
    return pos;
}

i64 node_store::take_free() {
    const i64 pos = free_at(free_count() - 1);
    slots_left.set_head(free_count() - 1);
    return pos;
}

void node_store::free(i64 pos) {
    const u64 at = free_count() * slot_len;
    if (at < slots_left.end()) {
        memcpy(slots_left.edit(at), &pos, slot_len);
    } else {
        slots_left.append(&pos);
    }
    slots_left.set_head(free_count() + 1);
}

}  // namespace vor::disk_adt
