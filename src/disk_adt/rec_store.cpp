#include "disk_adt/rec_store.h"

#include <assert.h>
#include <string.h>

#include <algorithm>
#include <new>

#include "disk_adt/damage_watch.h"
#include "disk_adt/journal.h"
#include "disk_adt/record_field.h"
#include "util/process.h"
#include "util/refuse.h"
#include "util/settings.h"
#include "util/threshold.h"

namespace vor::disk_adt {

namespace {

// Bytes of undo entries: kept for the next operation; gathered before the log gets them.
util::threshold most_kept{"undo entries kept in memory", 1ul << 20, 64};
util::threshold most_gathered{"undo entries gathered", 16ul << 20, 200};

util::threshold most_skipped{"blocks in a run", 4, 1};  // those in memory, like the tree's top
util::threshold read_at_once{"blocks read at once", 64, 2};
util::threshold written_at_once{"blocks written at once", 128, 2};
util::threshold least_ahead{"bytes reserved ahead", 4096, 1};
util::threshold left_by_walks{"blocks that a walk keeps", 64, 3};

// What a frame has after its records. At the end: the operation that changed it last and the range
// of bytes that the file lacks. Before that: a bitmap of the records that the operation has
// touched, a bit for 32 bytes, since nodes are longer than that, or for 8 bytes in a free-slot
// file.
struct span {
    u16 from;
    u16 to;
};
u64 operation_at() {
    return frame_pool::frame_len - sizeof(u64);
}
u64 span_at() {
    return operation_at() - sizeof(span);
}
u64 bit_width(u64 record_len) {
    return record_len < 32 ? 8 : 32;
}
u64 bits_len(u64 record_len) {
    const u64 width_of_8 = 8 * bit_width(record_len);
    return (frame_pool::frame_len + width_of_8 - 1) / width_of_8;
}

// Smaller gaps between two spans are written, too: another call would take longer.
constexpr u64 small_gap = 512;

// Limits the memory for undo entries: a statement can change many records.
u64 most_unlogged() {
    return std::min<u64>(most_gathered, util::usable_memory() / 256);
}

// 2^64 / n, rounded up. n must not be 1.
u64 inverse(u64 n) {
    return ~u64{0} / n + 1;
}

// Undo entries hold a record's offset in the file.
u64 position_in(const u8* undo_entry) {
    return get_field<u64>(undo_entry, undo_log::offset_at) - rec_store::head_len;
}

}  // namespace

const u8 rec_store::outside[max_rec_len] = {
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,  // parent
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,  // left
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,  // right
};

rec_store::rec_store(journal& j, const adt::string::xstring& path, u64 rec_len, u64 fresh_head)
    : journal_(j),
      name(path),
      record_len(rec_len),
      fresh_head(fresh_head),
      block_len((span_at() - bits_len(rec_len)) / rec_len * rec_len),
      block_inverse(inverse(block_len)),
      record_inverse(inverse(rec_len)) {
    assert(rec_len >= 8 && rec_len <= max_rec_len);
    now.head = then.head = fresh_head;
}

// ---- Opening and closing

bool rec_store::open(bool create) {
    close();
    if (create) {
        undo_log::discard(name);
    } else if (!undo_log::recover(name, record_len)) {
        return false;
    }
    // `file` is set last: memory may run out before, and node_store::close() would write to it.
    rec_file opened;
    const auto mode = create ? rec_file::mode::empty : rec_file::mode::existing;
    if (!opened.open(name, mode)) return report_errno(name);
    u64 length = opened.length();
    if (length == rec_file::unknown) return report_errno(name);
    if (length < head_len) {
        if (!opened.write(0, &fresh_head, head_len)) return report_errno(name);
        length = head_len;
    }
    if (opened.read(0, &file_head, head_len) != head_len) return report_errno(name);
    if (!create)
        log.begin(name);
    else if (!log.create(name))
        return false;
    reserved = length;
    // The remains of a truncated record will be overwritten by the next one.
    const u64 end = (length - head_len) / record_len * record_len;
    extend((end + block_len - 1) / block_len);
    now = then = {file_head, end};
    file = std::move(opened);
    return true;
}

void rec_store::close() {
    const bool has_spare = reserved > head_len + now.end;
    // Setting the length that it has gives back the space reserved behind it.
    if (is_open() && !changed.size && has_spare) (void)file.resize(file.length());
    release_all();
    blocks = adt::vector<block>();
    changed.resize(0);
    settle();
    now = then = {fresh_head, 0};
    written = log_start = 0;
    number = 0;
    failed = broken = false;
    if (!is_open()) return;
    file.close();
    // The log has entries only if the file could not be completed. The next opening needs them.
    if (!log.length()) log.remove();
}

void rec_store::follow_file(const adt::string::xstring& path) {
    name = path;
    log.follow_file(path);
}

// ---- Frames

// Reserves room for all blocks in both lists: they must not grow while changes are rolled back.
void rec_store::extend(u64 count) {
    for (adt::vector<u32>* list : {&resident, &changed})
        if (list->capacity < count) list->reserve_exact(std::max(count, 2 * list->capacity));
    if (!blocks.size) blocks.reserve_exact(count);
    blocks.resize(count);
}

bool rec_store::load(u64 b) {
    if (!is_open() || broken) {
        damage_watch::count += broken;
        fail();
        return false;
    }
    ++fetched;
    u8* frame = frame_pool::take();
    const i64 got = file.read(head_len + b * block_len, frame, block_len);
    if (got < 0) {
        ++damage_watch::count;
        report_errno(name);
        frame_pool::give(frame);
        fail();
        return false;
    }
    memset(frame + got, 0, block_len - static_cast<u64>(got));
    hold(b, frame);
    run = b - run_end <= most_skipped ? run + 1 : 0;
    run_end = b + 1;
    if (run > 1) {  // one may be chance
        load_behind();
    } else if (resident.size > blocks.size / 3) {
        // So much was read in random order that the rest will soon be needed, too.
        const u64 n = read_at_once;
        load_missing(b / n * n, std::min(b / n * n + n, blocks.size));
    }
    return true;
}

void rec_store::hold(u64 b, u8* frame) {
    resident.push_back(static_cast<u32>(b));
    blocks[b] = {.place = reinterpret_cast<u64>(frame), .held = true};
    set_field(frame, operation_at(), u64{0});
    ++walked;
}

// Reads ahead: blocks that are read in sequence are loaded several at a time.
void rec_store::load_behind() {
    const u64 most = std::min<u64>({run, read_at_once / 2, blocks.size - run_end});
    u64 n = 0;
    while (n < most && !blocks[run_end + n].held) ++n;
    load_missing(run_end, run_end + n);
    for (; n && blocks[run_end].held; --n, ++run) blocks[run_end++].used = true;
}

// Loads the blocks of [first, end) that have no frame, in one call: a call takes longer than
// copying a block. Loads none when memory is short. What can't be read whole is left to load().
void rec_store::load_missing(u64 first, u64 end) {
    iovec parts[64];
    u8* frames[65];
    u64 missing = 0;
    for (u64 b = first; b < end; ++b) missing += !blocks[b].held;
    if (!missing || !frame_pool::has(missing)) return;
    frame_pool::take(frames, missing + 1);
    u8* const nobody = frames[missing];  // receives blocks that are in memory already
    for (u64 b = first, next = 0; b < end; ++b)
        parts[b - first] = {blocks[b].held ? nobody : frames[next++], block_len};
    const i64 got = file.read(head_len + first * block_len, parts, end - first);
    const u64 whole = got < 0 ? 0 : static_cast<u64>(got) / block_len;
    u64 left = 0;
    for (u64 i = 0; i < end - first; ++i) {
        u8* const frame = static_cast<u8*>(parts[i].iov_base);
        if (frame == nobody) continue;
        i < whole ? hold(first + i, frame) : void(frames[left++] = frame);
    }
    frames[left++] = nobody;
    frame_pool::give(frames, left);
}

u8* rec_store::release(u64 r) {
    block& b = blocks[resident[r]];
    u8* const frame = b.frame();
    b = {};
    resident[r] = resident[--resident.size];
    return frame;
}

bool rec_store::sweep(u64 most) {
    while (hand < resident.size && resident.size > std::min(share, most)) {
        if (frame_pool::has_room()) return true;
        block& b = blocks[resident[hand]];
        if (!b.used && b.changed && writable) writable = write_frames();
        if (!b.used && !b.changed) {
            frame_pool::give(release(hand));
        } else {
            b.used = false;
            ++hand;
        }
    }
    hand = 0;
    writable |= !has_changes();  // between operations, writing is retried each time
    return frame_pool::has_room();
}

// Advances the clock hand by some steps.
void rec_store::leave_behind() {
    const u64 enough = left_by_walks;
    if (walked > 2 * blocks.size) return;
    u8* gone[64];
    u64 n = 0;
    for (u64 steps = 2 * enough; steps && resident.size > enough; --steps) {
        if (hand >= resident.size) hand = 0;
        block& b = blocks[resident[hand]];
        if (b.used || b.changed) {
            b.used = false;
            ++hand;
            continue;
        }
        gone[n++] = release(hand);
        if (n < std::size(gone)) continue;
        frame_pool::give(gone, n);
        n = 0;
    }
    frame_pool::give(gone, n);
}

void rec_store::release_all() {
    while (resident.size) frame_pool::give(release(resident.size - 1));
}

void rec_store::trim() {
    for (u32 rounds = 3; rounds && !sweep(0); --rounds) {
    }
}

void rec_store::copy(u64 pos, u8* to) {
    const bool in_file = is_open() && !broken && holds(pos) && !blocks[block_of(pos)].held;
    fetched += in_file;
    if (!in_file || file.read(head_len + pos, to, record_len) != static_cast<i64>(record_len))
        memcpy(to, view(pos), record_len);
}

bool rec_store::copy(u64 pos, u64 len, u8* to) const {
    const i64 got = is_open() && !broken ? file.read(head_len + pos, to, len) : -1;
    if (got < 0) return false;
    memset(to + got, 0, len - static_cast<u64>(got));
    for (u64 b = block_of(pos); b * block_len < pos + len; ++b) {
        if (!blocks[b].changed) continue;
        const u64 start = b * block_len;
        const u64 from = std::max(pos, start), end = std::min(pos + len, start + block_len);
        memcpy(to + (from - pos), blocks[b].frame() + (from - start), end - from);
    }
    return true;
}

// ---- Changing

u8* rec_store::edit(u64 pos) {
    u8* record = find(pos);
    if (!record) {
        fail();
        nowhere.resize(record_len);
        return nowhere.data;
    }
    const u64 b = block_of(pos);
    // Mark it first, so that rolling the change back needs no memory.
    mark_changed(b, pos - b * block_len);
    if (pos < then.end && first_touch(blocks[b].frame(), pos - b * block_len))
        keep_old(pos, record);
    return record;
}

u64 rec_store::append(const void* record) {
    const u64 pos = now.end;
    const u64 b = block_of(pos);
    if (b >= blocks.size) extend(b + 1);
    now.end += record_len;
    if (u8* at = find(pos)) {
        memcpy(at, record, record_len);
        mark_changed(b, pos - b * block_len);
    }
    return pos;
}

void rec_store::mark_changed(u64 b, u64 in_block) {
    u8* const at = blocks[b].frame() + span_at();
    const u16 from = static_cast<u16>(in_block), to = static_cast<u16>(in_block + record_len);
    if (blocks[b].changed) {
        const span known = get_field<span>(at, 0);
        return set_field(at, 0, span{std::min(known.from, from), std::max(known.to, to)});
    }
    set_field(at, 0, span{from, to});
    changed.push_back(static_cast<u32>(b));
    blocks[b].changed = true;
    run = 0;
}

bool rec_store::first_touch(u8* frame, u64 in_block) {
    u8* bits = frame + span_at() - bits_len(record_len);
    if (get_field<u64>(frame, operation_at()) != operation) {
        set_field(frame, operation_at(), operation);
        memset(bits, 0, bits_len(record_len));
    }
    const u64 bit = in_block / bit_width(record_len);
    const u8 mask = static_cast<u8>(1 << bit % 8);
    if (bits[bit / 8] & mask) return false;
    bits[bit / 8] |= mask;
    return true;
}

void rec_store::keep_old(u64 pos, const u8* record) {
    if (old.size() >= most_unlogged() && util::log_lvl >= 2 && !failed && !log_old()) fail();
    old.resize(old.size() + entry_len());
    u8* entry = old.data() + old.size() - entry_len();
    set_field(entry, undo_log::offset_at, head_len + pos);
    set_field(entry, undo_log::length_at, record_len);
    memcpy(entry + undo_log::payload_at, record, record_len);
}

// ---- The end of an operation

void rec_store::settle() {
    then = now;
    writable = true;
    if (old.capacity() > most_kept) old = std::vector<u8>();
    old.clear();
    log_start = log.length();
    ++operation;
}

void rec_store::drop() {
    now = then;
    put_back(old.data(), old.size());
    old.clear();
    writable = true;  // the log needs no more room
    try {
        if (has_spilled()) put_back_logged();
    } catch (const std::bad_alloc&) {
        give_up();
    }
    settle();
}

// After a failed rollback: nothing may read the half-restored records. The files have all that the
// next opening needs.
void rec_store::give_up() {
    if (!broken) util::refuse("%.*s: can't be used until the database is opened again.\n", name);
    broken = journal_.has_broken = true;
    changed.resize(0);
    release_all();
}

// Restores in memory what was overwritten in the file, which gets it again later. Until then the
// log keeps its entries.
void rec_store::put_back_logged() {
    u8 entries[16 << 10];
    const u64 at_once = std::min<u64>(sizeof entries / entry_len(), frame_pool::between_looks);
    for (u64 end = log.length(); end > log_start && !broken;) {
        const u64 n = std::min(end - log_start, at_once * entry_len());
        end -= n;
        if (log.entries().read(end, entries, n) != static_cast<i64>(n)) return give_up();
        put_back(entries, n);
        if (frame_pool::is_full()) trim();
    }
}

// Newest first, as in recovery.
void rec_store::put_back(const u8* entries, u64 len) {
    while (len) {
        const u8* entry = entries + (len -= entry_len());
        if (!get_field<u16>(entry, undo_log::length_at)) continue;  // it marks the end of the file
        const u64 pos = position_in(entry);
        u8* record = find(pos);
        if (!record) return give_up();
        memcpy(record, entry + undo_log::payload_at, record_len);
        const u64 b = block_of(pos);
        mark_changed(b, pos - b * block_len);
    }
}

bool rec_store::each_change(const taker& take) {
    // A long operation: the log lists all that it changed, and memory can be given back on the way.
    if (has_spilled()) {
        if (!write_frames()) return false;
        const file_map entries(log.entries());
        if (!entries.is_whole()) return report_errno(name);
        walk_pace pace;
        for (u64 at = log_start; at < log.length(); at += entry_len()) {
            const u8* entry = entries.data + at;
            const bool is_record = get_field<u16>(entry, undo_log::length_at);
            if (is_record && !take_difference(entry, take)) return false;
            if (pace.is_due() && frame_pool::is_full()) trim();
        }
    }
    for (u64 at = 0; at < old.size(); at += entry_len()) {
        if (!take_difference(old.data() + at, take)) return false;
    }
    for (u64 pos = then.end; pos < now.end;) {
        const u64 block_end = (block_of(pos) + 1) * block_len;
        const u64 n = std::min(block_end, now.end) - pos;
        const u8* records = find(pos);
        if (!records) return false;
        take(pos, records, n);
        pos += n;
        if (frame_pool::is_full()) trim();
    }
    return true;
}

// Takes only what differs, mostly one link or one count: the journal is three times shorter.
bool rec_store::take_difference(const u8* undo_entry, const taker& take) {
    const u64 pos = position_in(undo_entry);
    const u8* record = find(pos);
    if (!record) return false;
    const u8* was = undo_entry + undo_log::payload_at;
    const auto same = [&](u64 at) { return get_field<u64>(record, at) == get_field<u64>(was, at); };
    constexpr u64 step = sizeof(u64);
    u64 from = 0, to = record_len;
    while (from + step <= to && same(from)) from += step;
    while (from + step <= to && same(to - step)) to -= step;
    if (from < to) take(pos + from, record + from, to - from);
    return true;
}

// ---- The file

// Reserves space ahead, too: the larger the file, the more.
bool rec_store::reserve() {
    const u64 len = head_len + now.end;
    if (len <= reserved) return true;
    const u64 ahead = std::clamp<u64>(len / 8, least_ahead, 1ul << 20);
    for (const u64 to : {len + ahead, len}) {
        if (!file.reserve(reserved, to - reserved)) continue;
        reserved = to;
        return true;
    }
    return report_errno(name);
}

bool rec_store::flush() {
    if (!is_open()) return true;
    if (broken || has_changes() || !write_frames()) return false;
    if (file_head != now.head) {
        is_synced = false;
        if (!file.write(0, &now.head, head_len)) return report_errno(name);
        file_head = now.head;
    }
    // Records of a rolled-back operation may lie past the end.
    const u64 len = head_len + now.end;
    if (written > len) {
        if (!file.resize(len)) return report_errno(name);
        reserved = len;
    }
    written = 0;
    if (log.length() && !(sync() && (log.clear() || journal_.distrust(name)))) return false;
    log_start = 0;
    return true;
}

bool rec_store::sync() {
    if (!is_synced && !file.sync()) return journal_.distrust(name);
    is_synced = true;
    return true;
}

// Writes the changed blocks, adjacent ones together. Before that, it syncs the journal, which has
// the changes of finished operations, and the log, which gets what an unfinished one overwrites.
bool rec_store::write_frames() {
    if (!changed.size) return true;
    if (!journal_.sync() || !log_old()) return false;
    old = std::vector<u8>();  // memory is short; = {} would keep the capacity
    if (!log.sync()) return journal_.distrust(name);
    is_synced = false;
    std::sort(changed.begin(), changed.end());
    iovec parts[128];
    u64 count = 0, from = 0, to = 0;  // what the parts cover
    const auto write = [&] {
        if (!count) return true;
        written = std::max(written, head_len + to);
        return file.write(head_len + from, parts, std::exchange(count, 0));
    };
    for (const u32 b : changed) {
        const u64 start = b * block_len;
        span s = get_field<span>(blocks[b].frame(), span_at());
        if (start + s.from >= now.end) break;  // rolled back, like all after it
        if (s.from < small_gap) s.from = 0;
        if (s.to + small_gap > block_len) s.to = static_cast<u16>(block_len);
        const u64 end = std::min(start + s.to, now.end);
        if (count == written_at_once || start + s.from != to) {
            if (!write()) return report_errno(name);
            from = start + s.from;
        }
        parts[count++] = {blocks[b].frame() + s.from, end - start - s.from};
        to = end;
    }
    if (!write()) return report_errno(name);
    for (const u32 b : changed) blocks[b].changed = false;
    changed.resize(0);
    return true;
}

// During an operation, a frame may be written only once the log holds all that the operation
// overwrote, and where the file ended.
bool rec_store::log_old() {
    const bool first = !has_spilled();
    if (old.empty() && (!first || now.end == then.end)) return true;
    if (util::log_lvl < 2) return false;
    // A power cut may spare the log but not the end of the journal. The log must not restore
    // anything newer than what the journal replays.
    if (!journal_.sync()) return false;
    if (first) {
        u8 file_end[undo_log::payload_at + max_rec_len] = {};
        set_field(file_end, undo_log::offset_at, head_len + then.end);
        if (!log.append(file_end, entry_len(), entry_len())) return false;
    }
    if (!log.append(old.data(), old.size(), entry_len())) return false;
    old.clear();
    return true;
}

}  // namespace vor::disk_adt
