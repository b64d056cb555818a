#include "power_cut.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <random>
#include <vector>

#include "temp_dir.h"

// Undoing a change doesn't count as one.
extern "C" {
int __real_open(const char* path, int flags, ...);
ssize_t __real_pwrite(int fd, const void* from, size_t n, off_t at);
int __real_ftruncate(int fd, off_t len);
int __real_rename(const char* from, const char* to);
int __real_unlink(const char* path);
int __real_mkdir(const char* path, mode_t mode);
int __real_rmdir(const char* path);
}

namespace {

using history::kind;

constexpr u64 sector = 512;
constexpr u64 page = 4096;

// A change with what it takes to undo it.
struct event {
    kind what;
    u64 file = 0;  // inode
    u64 at = 0;    // of the bytes that changed
    u64 len = 0;
    u64 old_size = 0;
    std::string old = {};   // bytes, as far as there were any
    std::string from = {};  // names
    std::string to = {};
    std::string replaced = {};  // another name of the file that lost its own
    mode_t mode = 0;            // of a directory that was removed
};

// A moment is an index into events: those before it have happened.
struct file_state {
    int fd = -1;
    int copy = -1;
    u64 synced = 0;
    u64 named = 0;  // when a name of it changed or it was truncated

    // Pages that a failed sync has left only in memory. The next sync skips them, unless they were
    // written again.
    struct forgotten_page {
        u64 since;
        bool is_rewritten = false;
    };
    std::map<u64, forgotten_page> forgotten;

    // What it loses: events before first are kept, those from last on are lost.
    u64 first = 0, last = 0;
    u64 whole = 0;            // one of the two
    std::map<u64, u64> kept;  // the moment whose bytes each sector shows
    u64 size_kept = 0;
    u64 size = 0;
};

bool is_recording = false;
enum { all, all_but_names, whole_files, sectors, journal } way;
std::mt19937_64 dice;
u64 first_seed = 0;
std::string journal_path;
std::string spare_names;  // directory with one more link to each file that lost its name

std::vector<event> events;
std::map<u64, file_state> files;
u64 names_synced = 0;
std::string spare_name;  // of the file that loses its name now
mode_t mode_lost = 0;

std::string path_of(int fd) {
    return "/proc/self/fd/" + std::to_string(fd);
}

struct stat about(const std::string& path) {
    struct stat s = {};
    (void)::stat(path.c_str(), &s);
    return s;
}

// The n bytes from at on, or as many as the file has.
std::string bytes_of(int fd, u64 at, u64 n, u64 size) {
    std::string bytes(at < size ? std::min(n, size - at) : 0, 0);
    require(pread(fd, bytes.data(), bytes.size(), off_t(at)) == ssize_t(bytes.size()), "read");
    return bytes;
}

void note_bytes(kind what, const std::string& path, u64 at, u64 len) {
    const struct stat s = about(path);
    if (!is_recording || !S_ISREG(s.st_mode)) return;
    file_state& f = files[s.st_ino];
    if (f.fd < 0) f.fd = __real_open(path.c_str(), O_RDWR);
    require(f.fd >= 0, path.c_str());
    const u64 size = u64(s.st_size);
    events.push_back({what, s.st_ino, at, len, size, bytes_of(f.fd, at, len, size)});
    if (what == kind::cut) f.named = events.size();
    const u64 end = what == kind::cut ? ~u64{0} : at + len;
    for (auto p = f.forgotten.lower_bound(at / page); p != f.forgotten.end(); ++p)
        if (p->first * page < end) p->second.is_rewritten = true;
}

// A picture of a directory, from which a power cut takes something.
struct loser {
    const std::string& dir;
    const std::string& picture;
    copied_files& copies;

    std::string path(const std::string& original) const {
        const bool is_in_it = original.compare(0, dir.size(), dir) == 0;
        return is_in_it ? picture + original.substr(dir.size()) : original;
    }
    void undo_name(const event& e) const;
};

void loser::undo_name(const event& e) const {
    const std::string from = path(e.from), to = path(e.to);
    int failed = 0;
    if (e.what == kind::make) failed = __real_unlink(from.c_str());
    if (e.what == kind::make_dir) failed = __real_rmdir(from.c_str());
    if (e.what == kind::remove_dir) failed = __real_mkdir(from.c_str(), e.mode);
    if (e.what == kind::rename) failed = __real_rename(to.c_str(), from.c_str());
    require(!failed, from);
    if (!e.replaced.empty()) copies.copy(e.replaced, e.what == kind::remove ? from : to);
}

u64 some_moment(const file_state& f) {
    if (way == sectors) return f.first + dice() % (f.last - f.first + 1);
    return way == whole_files || way == journal ? f.whole : f.first;
}

// The moment whose bytes a sector shows, given the moment of its last write.
u64 kept_of(const file_state& f, u64 at, u64 moment) {
    const auto forgotten = f.forgotten.find(at / page);
    if (forgotten != f.forgotten.end() && dice() % 4) return forgotten->second.since;
    return moment < f.first ? f.first : some_moment(f);
}

// Restores the old bytes in the sectors that lose this write.
void undo_write(const event& e, u64 moment, file_state& f) {
    for (u64 at = e.at, end; at < e.at + e.len; at = end) {
        end = std::min((at / sector + 1) * sector, e.at + e.len);
        const auto [kept, is_new] = f.kept.try_emplace(at / sector, 0);
        if (is_new) kept->second = kept_of(f, at, moment);
        if (moment < kept->second) continue;
        std::string was = e.old.substr(std::min(at - e.at, e.old.size()), end - at);
        was.resize(end - at);
        require(__real_pwrite(f.copy, was.data(), was.size(), off_t(at)) >= 0, "write");
    }
    if (moment >= std::max(f.size_kept, f.first)) f.size = e.old_size;
}

void undo_cut(const event& e, file_state& f) {
    f.size = e.old_size;
    require(__real_pwrite(f.copy, e.old.data(), e.old.size(), off_t(e.at)) >= 0, "write");
}

// A truncation is kept with everything written before it, or lost with everything after it.
void choose_losses(u64 names_kept) {
    const u64 now = events.size();
    for (auto& [inode, f] : files) {
        f.first = f.synced;
        f.last = now;
    }
    for (u64 i = now; i-- > 0;) {
        if (events[i].what != kind::cut) continue;
        file_state& f = files[events[i].file];
        if (i >= names_kept)
            f.last = i;
        else
            f.first = std::max(f.first, i + 1);
    }
    const u64 lost = about(journal_path).st_ino;
    for (auto& [inode, f] : files) {
        if (f.copy < 0) continue;
        const bool stays = way == journal ? inode != lost : dice() % 2;
        f.whole = stays ? f.last : f.first;
        f.size_kept = some_moment(f);
        f.size = u64(about(path_of(f.copy)).st_size);
    }
}

}  // namespace

void at_every_power_cut(const std::string& dir, const std::string& journal,
                        const std::function<void()>& work, const std::function<void(u64 n)>& check,
                        some_changes which, u64 seed) {
    const temp_dir spare;
    spare_names = spare.path;
    journal_path = dir + '/' + journal;
    first_seed = seed;
    synced_steps() = 0;
    const auto watched = [&] {
        is_recording = true;
        work();
    };
    at_every_kill(dir, watched, check, which);
}

void cut_power_at(const std::string& dir, u64 n, u64 seed, const std::function<void()>& work) {
    at_every_power_cut(
        dir, "", work, [](u64) {}, {.first = n, .most = 1}, seed);
}

u64& synced_steps() {
    static u64& steps = shared_number();
    return steps;
}

namespace history {

void before_write(int fd, u64 at, u64 len) {
    if (is_recording) note_bytes(kind::write, path_of(fd), at, len);
}

void before_cut(const std::string& path, u64 len) {
    if (is_recording) note_bytes(kind::cut, path, len, ~u64{0} - len);
}

void before_loss(const char* path) {
    spare_name.clear();
    if (!is_recording) return;
    mode_lost = about(path).st_mode;
    if (!S_ISREG(mode_lost)) return;
    spare_name = spare_names + '/' + std::to_string(events.size());
    __real_unlink(spare_name.c_str());                            // left by a failed call
    if (link(path, spare_name.c_str()) != 0) spare_name.clear();  // on another file system
}

void changed(kind what, const char* from, const char* to) {
    if (!is_recording) return;
    const auto whole = [](const char* name) {
        return *name ? std::filesystem::absolute(name).string() : "";
    };
    event e{what};
    e.from = whole(from);
    e.to = whole(to);
    e.replaced = std::exchange(spare_name, "");
    e.mode = mode_lost & 07777;
    e.file = about(*to ? e.to : e.replaced.empty() ? e.from : e.replaced).st_ino;
    events.push_back(e);
    files[e.file].named = events.size();
}

void synced(int fd) {
    if (!is_recording) return;
    const std::string path = std::filesystem::read_symlink(path_of(fd));
    const struct stat s = about(path);
    file_state& f = files[s.st_ino];
    f.synced = events.size();
    std::erase_if(f.forgotten, [](const auto& p) { return p.second.is_rewritten; });
    if (path == journal_path && f.forgotten.empty()) synced_steps() = finished_steps();
    names_synced = std::max(names_synced, f.named);
    if (!S_ISDIR(s.st_mode)) return;
    for (u64 i = events.size(); i > names_synced; --i) {
        for (const std::string& name : {events[i - 1].from, events[i - 1].to}) {
            if (std::filesystem::path(name).parent_path() == path) names_synced = i;
        }
    }
}

void sync_failed(int fd) {
    const struct stat s = about(path_of(fd));
    if (!is_recording || !S_ISREG(s.st_mode)) return;
    file_state& f = files[s.st_ino];
    for (u64 i = f.synced; i < events.size(); ++i) {
        const event& e = events[i];
        if (e.file != s.st_ino || e.what != kind::write) continue;
        for (u64 p = e.at / page; p * page < e.at + e.len; ++p)
            f.forgotten.try_emplace(p, file_state::forgotten_page{f.synced})
                .first->second.is_rewritten = false;
    }
}

void lose(u64 i, const std::string& dir, const std::string& picture, copied_files& copies) {
    if (!is_recording) return;
    way = decltype(way)((first_seed + i) % 5);
    dice.seed(first_seed + i);
    const u64 now = events.size();
    u64 names_kept = names_synced + dice() % (now - names_synced + 1);
    if (way == all) names_kept = names_synced;
    if (way == all_but_names || way == journal) names_kept = now;
    const loser power_cut{dir, picture, copies};
    for (u64 i = now; i-- > names_kept;) power_cut.undo_name(events[i]);

    for (auto& [inode, f] : files) {
        f.copy = copies.of(inode);
        f.kept.clear();
    }
    choose_losses(names_kept);
    for (u64 i = now; i-- > 0;) {
        const event& e = events[i];
        file_state& f = files[e.file];
        if (f.copy < 0 || (i < f.first && f.forgotten.empty())) continue;
        if (e.what == kind::write) undo_write(e, i, f);
        if (e.what == kind::cut && i >= f.first) undo_cut(e, f);
    }
    for (const auto& [inode, f] : files) {
        if (f.copy >= 0) require(__real_ftruncate(f.copy, off_t(f.size)) == 0, "cut");
    }
}

}  // namespace history
