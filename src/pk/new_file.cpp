#include "pk/new_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

namespace vor::pk {

using adt::string::xstring;

bool is_plain_name(const xstring& name) {
    if (name.length == 0 || name == "." || name == "..") return false;
    return !std::memchr(name.data, '/', name.length) && !std::memchr(name.data, 0, name.length);
}

new_file::~new_file() {
    if (fd >= 0) ::close(fd);
    if (!kept) unlink(path.data);
}

bool new_file::create(const xstring& name) {
    if (name.length == 0) return false;
    fd = open(name.data, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (fd < 0) return false;
    path = name;
    kept = false;
    return true;
}

bool new_file::write(const void* from, u64 n) {
    if (!overwrite(end, from, n)) return false;
    end += n;
    return true;
}

bool new_file::overwrite(u64 at, const void* from, u64 n) {
    const char* bytes = static_cast<const char*>(from);
    while (n > 0) {
        const ssize_t done = pwrite(fd, bytes, n, static_cast<off_t>(at));
        if (done < 0 && errno == EINTR) continue;
        if (done <= 0) return false;
        bytes += done;
        at += done;
        n -= done;
    }
    return true;
}

bool new_file::close() {
    return ::close(std::exchange(fd, -1)) == 0;
}

}  // namespace vor::pk
