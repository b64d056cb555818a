#include "power_cut.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <random>
#include <vector>

extern "C" {
ssize_t __real_write(int fd, const void* from, size_t n);
ssize_t __real_pwrite(int fd, const void* from, size_t n, off_t at);
int __real_open(const char* path, int flags, ...);
int __real_rename(const char* from, const char* to);
int __real_renameat2(int a, const char* from, int b, const char* to, unsigned flags);
int __real_unlink(const char* path);
int __real_mkdir(const char* path, mode_t mode);
int __real_rmdir(const char* path);
}

namespace {

namespace fs = std::filesystem;

constexpr u64 sector = 512;

enum class kind : u64 {
    write,
    cut,
    make,
    make_dir,
    remove_dir,
    remove,
    rename,
    exchange,
    sync,
    sync_all
};

struct event {
    kind what;
    u64 file = 0;      // inode
    u64 at = 0;        // first byte that changes
    u64 len = 0;       // bytes written
    u64 old_size = 0;  // of the file
    u64 steps = 0;
    char from[256] = {}, to[256] = {};
    u64 old_len = 0;  // bytes that follow, which were there before
    std::string old = {};
};
constexpr u64 head_len = offsetof(event, old);

int log_fd = -1;
std::string lost_names;  // directory with one more link to each file that was removed
u64 steps_at_sync = 0;

u64 inode(const char* path) {
    struct stat s;
    return ::stat(path, &s) == 0 ? s.st_ino : 0;
}

void note(event& e) {
    e.old_len = e.old.size();
    std::string bytes(reinterpret_cast<const char*>(&e), head_len);
    bytes += e.old;
    if (__real_write(log_fd, bytes.data(), bytes.size()) != ssize_t(bytes.size())) abort();
}

void note_names(kind what, const char* from, const char* to = "") {
    if (log_fd < 0) return;
    event e{what};
    snprintf(e.from, sizeof e.from, "%s", from);
    snprintf(e.to, sizeof e.to, "%s", to);
    e.file = inode(*to ? to : from);
    note(e);
}

std::string lost_name(u64 file) {
    return lost_names + "/" + std::to_string(file);
}

std::vector<event> events() {
    std::vector<event> all;
    const u64 size = u64(lseek(log_fd, 0, SEEK_END));
    for (u64 at = 0; at < size;) {
        event e{};
        if (pread(log_fd, static_cast<void*>(&e), head_len, off_t(at)) != ssize_t(head_len))
            abort();
        e.old.resize(e.old_len);
        at += head_len;
        if (pread(log_fd, e.old.data(), e.old_len, off_t(at)) != ssize_t(e.old_len)) abort();
        at += e.old_len;
        all.push_back(std::move(e));
    }
    return all;
}

bool is_name(kind k) {
    return k != kind::write && k != kind::sync && k != kind::sync_all;
}

// Names may be relative, the directory isn't.
bool is_in(const std::string& name, const std::string& dir) {
    const std::string parent = name.substr(0, name.find_last_of('/') + 1);
    const std::string whole = dir + "/";
    return parent.size() && whole.size() >= parent.size() &&
           whole.compare(whole.size() - parent.size(), parent.size(), parent) == 0;
}

// What is lost of one file: events behind `last_kept_name` didn't happen if they change names or
// cut files.
void lose_bytes(const std::string& path, u64 file, const std::vector<event>& all, u64 first,
                u64 names_kept, u64 mode, std::mt19937_64& random) {
    u64 lo = first, hi = all.size();  // all before lo happened, nothing from hi on
    bool any = false;
    for (u64 i = first; i < all.size(); ++i) {
        if (all[i].file != file || (all[i].what != kind::write && all[i].what != kind::cut))
            continue;
        any = true;
        if (all[i].what != kind::cut) continue;
        if (i < names_kept)
            lo = i + 1;
        else
            hi = std::min(hi, i);
    }
    if (!any) return;
    std::string now;
    {
        const int fd = __real_open(path.c_str(), O_RDONLY);
        struct stat s;
        fstat(fd, &s);
        now.resize(u64(s.st_size));
        if (pread(fd, now.data(), now.size(), 0) != ssize_t(now.size())) abort();
        close(fd);
    }
    const u64 whole = random() % 2 ? hi : lo;
    const auto moment = [&] {
        return mode == 3 ? lo + random() % (hi - lo + 1) : mode == 2 ? whole : lo;
    };
    std::map<u64, u64> moments;
    const u64 size_moment = moment();
    u64 size = now.size();
    for (u64 i = all.size(); i-- > lo;) {
        const event& e = all[i];
        if (e.file != file) continue;
        if (e.what == kind::cut) {
            now.resize(size = e.old_size);
            std::copy(e.old.begin(), e.old.end(), now.begin() + i64(e.at));
        } else if (e.what == kind::write) {
            if (now.size() < e.at + e.len) now.resize(e.at + e.len);
            for (u64 at = e.at; at < e.at + e.len;) {
                const u64 end = std::min((at / sector + 1) * sector, e.at + e.len);
                const auto [m, fresh] = moments.try_emplace(at / sector, 0);
                if (fresh) m->second = moment();
                if (i >= std::min(hi, m->second)) {
                    for (u64 b = at; b < end; ++b)
                        now[b] = b - e.at < e.old.size() ? e.old[b - e.at] : 0;
                }
                at = end;
            }
            if (i >= std::min(hi, size_moment)) size = e.old_size;
        }
    }
    now.resize(size);
    const int fd = __real_open(path.c_str(), O_WRONLY | O_TRUNC);
    if (__real_pwrite(fd, now.data(), now.size(), 0) != ssize_t(now.size())) abort();
    close(fd);
}

void lose(const std::string& dir, u64 seed) {
    std::mt19937_64 random(seed);
    const u64 mode = seed % 4;
    const std::vector<event> all = events();
    steps_at_sync = 0;
    u64 names = 0, everything = 0;
    std::map<u64, u64> synced;  // by file
    std::map<u64, u64> named;   // where its last change of names stands
    for (u64 i = 0; i < all.size(); ++i) {
        const event& e = all[i];
        if (is_name(e.what)) named[e.file] = i + 1;
        if (e.what == kind::sync) {
            synced[e.file] = i;
            names = std::max(names, named[e.file]);
            for (u64 k = i; e.at && k-- > names;) {
                if (is_name(all[k].what) &&
                    (is_in(all[k].from, e.from) || is_in(all[k].to, e.from)))
                    names = k + 1;
            }
        }
        if (e.what == kind::sync_all) names = everything = i;
        if (e.what == kind::sync_all ||
            (e.what == kind::sync &&
             (strstr(e.from, "/qdb/meta.undo.log") || e.from == dir + "/meta.undo.log")))
            steps_at_sync = e.steps;
    }
    const u64 kept = mode == 0   ? names
                     : mode == 1 ? all.size()
                                 : names + random() % (all.size() - names + 1);
    for (u64 i = all.size(); i-- > kept;) {
        const event& e = all[i];
        int bad = 0;
        if (e.what == kind::make) bad = __real_unlink(e.from);
        if (e.what == kind::make_dir) bad = __real_rmdir(e.from);
        if (e.what == kind::remove_dir) bad = __real_mkdir(e.from, 0775);
        if (e.what == kind::remove) bad = link(lost_name(e.len).c_str(), e.from);
        if (e.what == kind::exchange)
            bad = __real_renameat2(AT_FDCWD, e.from, AT_FDCWD, e.to, RENAME_EXCHANGE);
        if (e.what == kind::rename) {
            bad = __real_rename(e.to, e.from);
            if (e.len) bad |= link(lost_name(e.len).c_str(), e.to);
        }
        if (bad) {
            printf("can't undo %d of %s %s: %s\n", int(e.what), e.from, e.to, strerror(errno));
            abort();
        }
    }
    for (const auto& entry : fs::recursive_directory_iterator(dir)) {
        if (!entry.is_regular_file()) continue;
        const std::string path = entry.path().string();
        const u64 file = inode(path.c_str());
        const auto s = synced.find(file);
        lose_bytes(path, file, all, std::max(everything, s == synced.end() ? 0 : s->second), kept,
                   mode, random);
    }
}

u64 gone = 0;  // the file that loses its name now

}  // namespace

bool cut_power_at(u64 n, const std::string& dir, u64 seed, const std::function<void()>& work) {
    lost_names = dir + ".lost";
    __real_mkdir(lost_names.c_str(), 0775);
    log_fd = memfd_create("history", 0);
    const bool killed = kill_at(n, work);
    lose(dir, seed);
    close(log_fd);
    log_fd = -1;
    fs::remove_all(lost_names);
    return killed;
}

u64 synced_steps() {
    return steps_at_sync;
}

namespace history {

void write(int fd, u64 at, u64 len) {
    struct stat s;
    if (log_fd < 0 || fstat(fd, &s) != 0 || !S_ISREG(s.st_mode)) return;
    event e{kind::write};
    e.file = s.st_ino, e.at = at, e.len = len, e.old_size = u64(s.st_size);
    e.old.resize(at < e.old_size ? std::min(len, e.old_size - at) : 0);
    const std::string path = "/proc/self/fd/" + std::to_string(fd);
    const int in = __real_open(path.c_str(), O_RDONLY);
    if (pread(in, e.old.data(), e.old.size(), off_t(at)) != ssize_t(e.old.size())) abort();
    close(in);
    note(e);
}

void cut(const char* path, int fd, u64 len) {
    if (log_fd < 0) return;
    const int in =
        __real_open(path ? path : ("/proc/self/fd/" + std::to_string(fd)).c_str(), O_RDONLY);
    struct stat s;
    if (in < 0 || fstat(in, &s) != 0) return;
    event e{kind::cut};
    e.file = s.st_ino, e.at = len, e.old_size = u64(s.st_size);
    e.old.resize(len < e.old_size ? e.old_size - len : 0);
    if (pread(in, e.old.data(), e.old.size(), off_t(len)) != ssize_t(e.old.size())) abort();
    close(in);
    if (e.old_size != len) note(e);
}

void made(const char* path) {
    note_names(kind::make, path);
}
void made_dir(const char* path) {
    note_names(kind::make_dir, path);
}
void removed_dir(const char* path) {
    note_names(kind::remove_dir, path);
}

void keep(const char* path) {
    if (log_fd < 0) return;
    struct stat s;
    gone = ::stat(path, &s) == 0 && S_ISREG(s.st_mode) ? s.st_ino : 0;
    if (gone) (void)!link(path, lost_name(gone).c_str());
}

static void note_gone(kind what, const char* from, const char* to) {
    if (log_fd < 0) return;
    event e{what};
    snprintf(e.from, sizeof e.from, "%s", from);
    snprintf(e.to, sizeof e.to, "%s", to);
    e.file = *to ? inode(to) : gone;
    e.len = gone;
    note(e);
}
void removed(const char* path) {
    note_gone(kind::remove, path, "");
}
void renamed(const char* from, const char* to) {
    note_gone(kind::rename, from, to);
}
void exchanged(const char* from, const char* to) {
    note_names(kind::exchange, from, to);
}

void synced(int fd, bool all) {
    if (log_fd < 0) return;
    struct stat s;
    fstat(fd, &s);
    event e{all ? kind::sync_all : kind::sync};
    e.file = s.st_ino;
    e.steps = finished_steps();
    e.at = S_ISDIR(s.st_mode);
    const ssize_t n =
        readlink(("/proc/self/fd/" + std::to_string(fd)).c_str(), e.from, sizeof e.from - 1);
    e.from[std::max<ssize_t>(n, 0)] = 0;
    note(e);
}

}  // namespace history
