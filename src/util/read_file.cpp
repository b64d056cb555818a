#include "util/read_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "algorithm/str.h"
#include "util/new_file.h"
#include "util/refuse.h"

namespace vor::util {

using adt::string::xstring;
using adt::string::xstring_view;

namespace {

// Closes itself: reading throws when memory runs out.
struct open_file {
    explicit open_file(const xstring& path) : number(open_to_read(path)) {}
    ~open_file() {
        if (number >= 0) ::close(number);
    }
    open_file(const open_file&) = delete;

    const int number;
};

}  // namespace

int open_to_read(const xstring& path) {
    // Without O_NONBLOCK, opening a pipe that has no writer would block.
    const int file = ::open(path.data ? path.data : "", O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    struct stat info;
    if (file < 0 && errno != ENOENT) report_errno(path);
    if (file < 0 || (::fstat(file, &info) == 0 && S_ISREG(info.st_mode))) return file;
    ::close(file);
    refuse("%.*s: Not a regular file.\n", path);
    return -1;
}

bool read_file(const xstring& path, xstring& text) {
    const open_file file(path);
    if (file.number < 0) return false;
    struct stat info;
    // The size is a hint: the file may grow meanwhile, or report none.
    u64 room = ::fstat(file.number, &info) == 0 ? u64(info.st_size) + 1 : 0;
    u64 length = 0;
    ssize_t came;
    do {
        if (length == text.length) text.resize(std::max(room, length * 2 + 4096));
        room = 0;
        came = ::read(file.number, text.data + length, text.length - length);
        if (came > 0) length += u64(came);
    } while (came > 0 || (came < 0 && errno == EINTR));
    if (came < 0) report_errno(path);
    text.resize(length);
    return came == 0;
}

bool copy_file(const xstring& path, const xstring& directory, new_file& copy) {
    const open_file file(path);
    if (file.number < 0) return false;
    if (!copy.open_unnamed(directory)) return report_errno(directory);
    char block[1 << 16];
    ssize_t came;
    do {
        came = ::read(file.number, block, sizeof block);
        if (came > 0 && !copy.write(block, u64(came))) return report_errno(directory);
    } while (came > 0 || (came < 0 && errno == EINTR));
    return came == 0 || report_errno(path);
}

xstring_view without_mark(const xstring_view& text) {
    const xstring_view mark("\xef\xbb\xbf");
    if (!algorithm::str::starts_with(text, mark)) return text;
    return {text.data + mark.length, text.length - mark.length};
}

}  // namespace vor::util
