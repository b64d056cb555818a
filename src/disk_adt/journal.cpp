#include "disk_adt/journal.h"

#include <errno.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <new>
#include <random>
#include <shared_mutex>

#include "disk_adt/node_store.h"
#include "disk_adt/undo_log.h"
#include "util/progress.h"
#include "util/refuse.h"
#include "util/settings.h"
#include "util/side_by_side.h"
#include "util/threshold.h"

namespace vor::disk_adt {

using adt::string::xstring;

namespace {

util::threshold send_at_once{"journal sent at once", 4ul << 20, 100};
util::threshold most_buffered{"journal unit in memory", 4ul << 20, 64};

bool report(const xstring& path, const char* what) {
    return util::refuse("%.*s: %s.\n", path, what);
}

// A unit's checksum starts from its key and covers its sections, word by word.
u64 add_sum(u64 sum, const u8* at, u64 n) {
    u64 word = 0;
    const auto add = [&] { sum = std::rotl(sum, 5) + word; };
    for (; n >= sizeof word; at += sizeof word, n -= sizeof word) {
        memcpy(&word, at, sizeof word);
        add();
    }
    if (n) {
        word = 0;
        memcpy(&word, at, n);
        add();
    }
    return sum;
}

}  // namespace

// ---- Writing

// Writes one unit. What outgrows the buffer is written early, with zeros for the unit's first two
// words: these are written last, so that an incomplete unit never passes for a complete one.
class journal::writer {
public:
    explicit writer(journal& to) : to(to), at(to.end), sum(to.key) {
        to.buffer.resize(0);
        put(u64{0});
        put(u64{0});
    }

    template <class T>
    void put(T number) {
        put(&number, sizeof number);
    }
    void put(const void* bytes, u64 n) {
        if (to.buffer.size + n > most_buffered) {
            const u64 whole_words = to.buffer.size / sizeof(u64) * sizeof(u64);
            add_up(whole_words);
            send(whole_words);
        }
        to.buffer.resize(to.buffer.size + n);
        memcpy(to.buffer.end() - n, bytes, n);
    }

    // False: it could not be written, and counts as never written.
    bool finish() {
        const u64 head[] = {to.key, sent + to.buffer.size - head_len};
        add_up(to.buffer.size);
        to.buffer.resize(to.buffer.size + sizeof sum);
        memcpy(to.buffer.end() - sizeof sum, &sum, sizeof sum);
        if (!sent) memcpy(to.buffer.data, head, sizeof head);
        const bool in_parts = sent;
        send(to.buffer.size);
        if (in_parts && ok) ok = to.file.write(at, head, sizeof head) || report_errno(to.path);
        if (ok) to.end = at + sent;
        return ok;
    }

private:
    static constexpr u64 head_len = 2 * sizeof(u64);

    void send(u64 n) {
        if (ok) ok = to.file.write(at + sent, to.buffer.data, n) || report_errno(to.path);
        sent += n;
        memmove(to.buffer.data, to.buffer.data + n, to.buffer.size - n);
        to.buffer.resize(to.buffer.size - n);
    }

    void add_up(u64 end) {
        const u64 from = sent ? 0 : head_len;
        sum = add_sum(sum, to.buffer.data + from, end - from);
    }

    journal& to;
    const u64 at;
    u64 sent = 0;
    u64 sum;
    bool ok = true;
};

bool journal::commit(node_store* const* group, u64 count) {
    const std::lock_guard hold(lock);
    bool ok = !distrusted || is_usable();
    for (u64 i = 0; i < count; ++i) ok = ok && !group[i]->has_failed();
    ok = ok && write_unit(group, count);
    for (u64 i = 0; ok && i < count; ++i) group[i]->settle();
    if (!ok) take_back(group, count);
    return ok;
}

void journal::drop(node_store* const* group, u64 count) {
    const std::lock_guard hold(lock);
    take_back(group, count);
}

void journal::take_back(node_store* const* group, u64 count) {
    for (u64 i = 0; i < count; ++i) {
        // The operation may be ending for lack of memory, and rolling back needs some.
        if (frame_pool::is_full()) sweep(group[i]);
        group[i]->drop();
    }
}

u64 journal::gathered(node_store* const* group, u64 count) {
    const std::lock_guard hold(lock);
    u64 bytes = 0;
    for (u64 i = 0; i < count; ++i)
        bytes += group[i]->records.gathered() + group[i]->slots_left.gathered();
    return bytes;
}

bool journal::write_unit(node_store* const* group, u64 count) {
    adt::vector<rec_store*> changed;
    for (u64 i = 0; i < count; ++i) {
        for (rec_store* s : {&group[i]->records, &group[i]->slots_left})
            if (s->has_changes()) changed.push_back(s);
    }
    if (!changed.size) return true;

    for (rec_store* s : changed) {
        if (s->reserve()) continue;
        crowded = true;
        return false;
    }
    writer unit(*this);
    u32 next = named;
    for (rec_store* s : changed) {
        if (!write_section(unit, *s, s->number ? s->number : ++next)) return false;
        if (frame_pool::is_full()) s->trim();  // a table can have a thousand stores
    }
    if (!unit.finish()) {
        (void)file.resize(end);  // gives the space back on a full disk
        crowded = true;
        return false;
    }
    for (rec_store* s : changed) {
        if (!s->number) s->number = ++named;
    }
    // Start writing early, so that the next flush finds most of it on the device.
    if (end - sent > send_at_once) {
        file.send(sent);
        sent = end;
    }
    return true;
}

bool journal::write_section(writer& unit, rec_store& s, u32 number) {
    const u32 name_len = s.number ? 0 : static_cast<u32>(s.path().length - dir_len);
    unit.put(number);
    unit.put(name_len);
    unit.put(s.path().data + dir_len, name_len);
    unit.put(s.rec_len());
    unit.put(s.head());
    const bool ok = s.each_change([&unit](u64 pos, const u8* bytes, u64 n) {
        unit.put(pos);
        unit.put(n);
        unit.put(bytes, n);
    });
    unit.put(u64{0});
    unit.put(u64{0});
    return ok;
}

// ---- Replaying

// Reads numbers and bytes from memory, never past its end.
class journal::reader {
public:
    reader(const u8* from, u64 len) : at(from), left(len) {}

    const u8* take(u64 n) {
        if (n > left) {
            damaged = true;
            n = left = 0;
        }
        left -= n;
        return std::exchange(at, at + n);
    }
    template <class T>
    T get() {
        T number{};
        const u8* from = take(sizeof number);
        if (!damaged) memcpy(&number, from, sizeof number);
        return number;
    }

    // Takes the next unit. False: it is incomplete or has another key, and stays.
    bool take_unit(u64 key, reader& sections) {
        reader next = *this;
        const u64 unit_key = next.get<u64>();
        const u64 len = next.get<u64>();
        const u8* const bytes = next.take(len);
        const u64 sum = next.get<u64>();
        if (next.damaged || unit_key != key || sum != add_sum(key, bytes, len)) return false;
        sections = reader(bytes, len);
        *this = next;
        return true;
    }

    // Skips to the next unit with that key. False: there is none.
    bool find_unit(u64 key) {
        reader sections = *this;
        while (const void* found = memmem(at, left, &key, sizeof key)) {
            take(static_cast<u64>(static_cast<const u8*>(found) - at));
            if (reader(*this).take_unit(key, sections)) return true;
            take(1);
        }
        return false;
    }

    const u8* at;
    u64 left;
    bool damaged = false;
};

// A file that units name.
struct journal::target {
    xstring path;
    rec_file file;  // not open if it has been removed
    u64 head = 0;
};

bool journal::open(const xstring& file_path) {
    if (!close()) return false;
    stuck = distrusted = has_broken = false;
    path = file_path;
    if (!frame_pool::reserve()) return report(path, "too little memory");
    dir_len = path.length;
    while (dir_len && path.data[dir_len - 1] != '/') --dir_len;
    if (!file.open(path, rec_file::mode::create)) return report_errno(path);
    try {
        if (redo() && begin_anew()) return true;
    } catch (const std::bad_alloc&) {
        report(path, "too little memory");
    }
    file.close();  // as it is: the next open() needs it
    return false;
}

bool journal::redo() {
    const file_map all(file);
    if (!all.is_whole()) return report_errno(path);
    if (all.size <= begin) return true;
    adt::vector<target> files;
    reader units(all.data + begin, all.size - begin);
    util::progress progress(path, "recovering finished statements");
    const u64 first = reader(units).get<u64>();  // 0: there is no unit
    // A killed process may have left the journal's end only in the kernel's memory. A power cut
    // must not lose it once record files have its changes. Write it again before the sync: after a
    // failed sync, the kernel would never write it by itself.
    if (first && !(file.write(begin, all.data + begin, all.size - begin) && file.sync()))
        return report_errno(path);
    reader sections = units;
    while (first && units.take_unit(first, sections)) {
        while (sections.left) {
            if (!redo_section(sections, files)) return false;
            progress.show(all.size - units.left - sections.left, all.size);
        }
    }
    // What follows was unfinished or lost in a power cut, unless a mark says that it was synced.
    const u64 mark[] = {first, 0, first};
    if (first && memmem(units.at, units.left, mark, sizeof mark)) return report(path, "damaged");
    if (first && units.find_unit(first))
        report(path, "a part is missing: finished statements recorded after that part are lost");
    for (target& t : files) {
        if (t.file.is_open() && !(t.file.write(0, &t.head, sizeof t.head) && t.file.sync()))
            return report_errno(t.path);
    }
    return true;
}

bool journal::redo_section(reader& section, adt::vector<target>& files) {
    const u32 number = section.get<u32>();
    const u32 name_len = section.get<u32>();
    const char* name = reinterpret_cast<const char*>(section.take(name_len));
    const u64 rec_len = section.get<u64>();
    if (name_len && number == files.size + 1 && !section.damaged) {
        target t;
        t.path = xstring(path.data, dir_len) + adt::string::xstring_view(name, name_len);
        // A dropped table's files are gone. Any other error ends the replay: a file that exists
        // must not miss its changes.
        if (t.file.open(t.path, rec_file::mode::existing)) {
            if (!undo_log::recover(t.path, rec_len)) return false;
        } else if (errno != ENOENT) {
            return report_errno(t.path);
        }
        files.push_back(std::move(t));
    }
    if (!number || number > files.size) section.damaged = true;
    if (section.damaged) return report(path, "damaged");

    target& t = files[number - 1];
    t.head = section.get<u64>();
    for (;;) {
        const u64 pos = section.get<u64>();
        const u64 len = section.get<u64>();
        const u8* bytes = section.take(len);
        if (section.damaged) return report(path, "damaged");
        if (!len) return true;
        if (t.file.is_open() && !t.file.write(rec_store::head_len + pos, bytes, len))
            return report_errno(t.path);
    }
}

// ---- Starting over

bool journal::begin_anew(u64 most) {
    const u64 no_key = 0;
    // Sync this, or the device could hold new units among old ones that are still valid.
    if (file.length() > begin &&
        !(file.write(begin, &no_key, sizeof no_key) && (!lasts || file.sync())))
        return distrust(path);
    if (file.length() > most) (void)file.resize(most);
    std::random_device random;
    key = static_cast<u64>(random()) << 32 | random() | 1;
    synced = end = sent = begin;
    named = 0;
    for (node_store* s : stores) s->records.number = s->slots_left.number = 0;
    return true;
}

bool journal::flush(const node_store* at_work) {
    const bool is_full = crowded.exchange(false);
    if (end == begin && !is_full) return !distrusted;
    const std::lock_guard hold(lock);
    if (stuck || distrusted || !sync()) return false;
    const u64 mark[] = {key, 0, key};
    if (file.write(end, mark, sizeof mark)) end += sizeof mark;
    synced = end.load();
    const auto write = [&](node_store& s) {
        std::unique_lock<std::shared_mutex> use;
        if (s.users && !(at_work && at_work->users == s.users)) use = std::unique_lock(*s.users);
        if (!s.records.flush() || !s.slots_left.flush()) return false;
        s.records.send();
        s.slots_left.send();
        return true;
    };
    const auto sync = [](node_store& s) { return s.records.sync() && s.slots_left.sync(); };
    if (!on_stores(write)) return false;
    if (frame_pool::is_full()) sweep(nullptr);
    // Give space back: the next opening would search all that one long statement took. On a full
    // disk, others need the rest as well.
    return (!lasts || on_stores(sync)) && begin_anew(is_full ? begin : limit);
}

// Calls work for all stores. Must not depend on new memory, since closing a store comes here.
bool journal::on_stores(const std::function<bool(node_store&)>& work) {
    std::atomic<bool> ok = true;
    const auto work_on = [&](u64 i) {
        if (!work(*stores[i])) ok = false;
    };
    util::wait_side_by_side(stores.size, std::ref(work_on));  // a copy would need memory
    return ok;
}

bool journal::sync() {
    const u64 now = end;
    if (distrusted) return false;
    if (!lasts || synced >= now) return true;
    if (!file.sync()) return distrust(path);
    synced = now;
    return true;
}

bool journal::is_usable() const {
    if (distrusted) return report(path, "a file could not be synced, open the database again");
    if (has_broken) return report(path, "a file can't be used, open the database again");
    return !stuck ||
           report(path,
                  "earlier changes could not be written to their files, open the database again");
}

bool journal::distrust(const xstring& of) {
    distrusted = true;
    return report_errno(of);
}

// ---- Memory

// While another thread writes a long unit, the caller can still trim its own store.
void journal::make_room(node_store* at_work) {
    const std::unique_lock hold(lock, std::try_to_lock);
    if (hold) return sweep(at_work);
    if (at_work) at_work->trim();
}

// The first rounds leave each store a share, all together at most a quarter of the memory.
void journal::sweep(const node_store* at_work) {
    const u64 part = frame_pool::most() / 4 / std::max<u64>(stores.size, 1);
    for (u64 left = 6 * stores.size; left; --left) {
        if (hand >= stores.size) hand = 0;
        node_store& s = *stores[hand];
        std::unique_lock<std::shared_mutex> use;
        const bool is_ours = at_work && (&s == at_work || (s.users && s.users == at_work->users));
        if (!is_ours && s.users) use = {*s.users, std::try_to_lock};
        if ((is_ours || use) && s.sweep(left > 3 * stores.size ? part : 0)) return;
        ++hand;
    }
}

bool journal::wants_flush() const {
    return crowded || end > (util::write_cache_count ? limit : low_limit);
}

bool journal::must_flush() const {
    return end > 4 * limit || (wants_flush() && frame_pool::is_full());
}

journal::~journal() {
    (void)close();
}

bool journal::close() {
    if (!is_open()) return true;
    const bool ok = flush() && (file.length() <= begin || file.resize(begin));
    file.close();
    end = begin;
    return ok;
}

// ---- The stores

bool journal::admits(const xstring& file) const {
    if (!is_open()) return report(path, "not open");
    if (stuck) return is_usable();
    return (file.length > dir_len && memcmp(file.data, path.data, dir_len) == 0) ||
           report(file, "not in the directory of the journal");
}

void journal::enter(node_store* store) {
    const std::lock_guard hold(lock);
    stores.push_back(store);
}

void journal::leave(node_store* store) {
    const std::lock_guard hold(lock);
    for (node_store*& s : stores) {
        if (s != store) continue;
        s = stores[--stores.size];
        return;
    }
}

}  // namespace vor::disk_adt
