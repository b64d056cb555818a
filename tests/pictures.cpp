#include "pictures.h"

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "kill_at.h"

namespace fs = std::filesystem;

// Work on copies doesn't count as a change.
extern "C" {
int __real_open(const char* path, int flags, ...);
ssize_t __real_pwrite(int fd, const void* from, size_t n, off_t at);
int __real_ftruncate(int fd, off_t len);
}

void require(bool done, const std::string& what) {
    if (done) return;
    perror(what.c_str());
    abort();
}

copied_files::~copied_files() {
    for (const auto& [inode, fd] : copies) close(fd);
}

void copied_files::copy(const std::string& file, const std::string& to) {
    static char buffer[1 << 16];
    struct stat s;
    require(stat(file.c_str(), &s) == 0, file);
    const auto [copy, is_new] = copies.try_emplace(s.st_ino, -1);
    int& out = copy->second;
    if (!is_new) {
        const std::string same = "/proc/self/fd/" + std::to_string(out);
        require(linkat(AT_FDCWD, same.c_str(), AT_FDCWD, to.c_str(), AT_SYMLINK_FOLLOW) == 0, to);
        return;
    }
    const int in = __real_open(file.c_str(), O_RDONLY | O_CLOEXEC);
    out = __real_open(to.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, s.st_mode);
    require(in >= 0 && out >= 0, to);
    for (off_t at = 0, end; (at = lseek(in, at, SEEK_DATA)) >= 0; at = end) {
        end = lseek(in, at, SEEK_HOLE);
        while (at < end) {
            const ssize_t n = pread(in, buffer, std::min<size_t>(end - at, sizeof buffer), at);
            require(n > 0 && __real_pwrite(out, buffer, n, at) == n, to);
            at += n;
        }
    }
    require(__real_ftruncate(out, s.st_size) == 0, to);
    close(in);
}

void copied_files::copy_tree(const std::string& from, const std::string& to) {
    fs::create_directory(to, from);  // with its access rights, which matter
    for (const auto& entry : fs::directory_iterator(from)) {
        const std::string path = to + '/' + entry.path().filename().string();
        if (entry.is_directory())
            copy_tree(entry.path(), path);
        else if (entry.is_regular_file())
            copy(entry.path(), path);
    }
}

int copied_files::of(u64 inode) const {
    const auto copy = copies.find(inode);
    return copy == copies.end() ? -1 : copy->second;
}

pictures::pictures(const std::string& of)
    : dir(of), beside(dir + "_XXXXXX"), taken(shared_number()) {
    require(mkdtemp(beside.data()), beside);
}

pictures::~pictures() {
    fs::remove_all(beside);
}

void pictures::take(copied_files& copies) {
    copies.copy_tree(dir, path_of(taken));
    ++taken;
}

void pictures::show(u64 i) const {
    for (const auto& old : fs::directory_iterator(dir)) fs::remove_all(old.path());
    for (const auto& kept : fs::directory_iterator(path_of(i)))
        fs::rename(kept.path(), fs::path(dir) / kept.path().filename());
}
