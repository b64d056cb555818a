#include "db/disk/slot_file.h"

#include <unistd.h>

#include "disk_adt/damage_watch.h"
#include "util/threshold.h"

namespace vor::db::disk {

namespace {

constexpr u64 slot_len = sizeof(value_slot);
util::threshold block_len{"slots written at once", 4096, 2};

}  // namespace

bool slot_file::open(const adt::string::xstring& path) {
    const bool is_there = file.open(path, disk_adt::rec_file::mode::existing);
    const u64 length = is_there ? file.length() : file.unknown;
    if (length == file.unknown) return disk_adt::report_errno(path);
    slots = length / slot_len;
    reversible = false;
    return true;
}

bool slot_file::read(u64 first, value_slot* to, u64 count) const {
    const i64 got = first < slots ? file.read(first * slot_len, to, count * slot_len) : 0;
    disk_adt::damage_watch::count += got < 0;
    std::fill(to + (got < 0 ? 0 : static_cast<u64>(got) / slot_len), to + count, value_slot());
    return got >= 0;
}

u64 slot_file::row_at(u64 n) const {
    value_slot slot;
    read(n, &slot, 1);
    return slot.row_id;
}

bool slot_file::write(u64 n, const value_slot& slot) {
    reversible = reversible && changes.size < most_changes;
    if (reversible) {
        changes.push_back({n, {}});
        reversible = read(n, &changes[changes.size - 1].before, 1);
    }
    return put(n, slot);
}

bool slot_file::put(u64 n, const value_slot& slot) {
    if (!file.write(n * slot_len, &slot, slot_len)) return false;
    slots = std::max(slots, n + 1);
    return true;
}

bool slot_file::clear() {
    reversible = false;
    if (!file.resize(0)) return false;
    slots = 0;
    return true;
}

void slot_file::begin() {
    changes.resize(0);
    reversible = true;
}

bool slot_file::take_back() {
    while (reversible && changes.size) {
        const change& last = changes[--changes.size];
        reversible = put(last.n, last.before);
    }
    return reversible;
}

slot_writer::slot_writer(const adt::string::xstring& path) : path(path) {
    sound = file.open(path, disk_adt::rec_file::mode::empty) || disk_adt::report_errno(path);
    block.resize(block_len);
}

slot_writer::~slot_writer() {
    if (!done) ::unlink(path.data);
}

// Values may lie far apart: what isn't written between them takes no room on the disk.
bool slot_writer::put(u64 n, const value_slot& slot) {
    if (n - first >= block.size) {
        if (!flush()) return false;
        first = n;
    }
    block[n - first] = slot;
    used = n - first + 1;
    return true;
}

bool slot_writer::flush() {
    sound = sound && (file.write(first * slot_len, block.data, used * slot_len) ||
                      disk_adt::report_errno(path));
    std::fill(block.data, block.data + used, value_slot());
    used = 0;
    return sound;
}

bool slot_writer::finish() {
    done = flush();
    return done;
}

}  // namespace vor::db::disk
