#include "shell/prompt.h"

#include <poll.h>
#include <signal.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "algorithm/str.h"
#include "db/comment.h"
#include "util/read_file.h"

namespace vor::shell {

using adt::string::xstring;
using algorithm::str::starts_with;

namespace {

constexpr u64 read_length = 65536;

// In canonical mode, a terminal delivers each line in one read, and drops what exceeds this length.
constexpr ssize_t longest_read = 4095;

bool may_be_cut(ssize_t got) {
    termios mode;
    return got >= longest_read && tcgetattr(STDIN_FILENO, &mode) == 0 && mode.c_lflag & ICANON;
}

constexpr char help_text[] =
    "    help      show this help infomation.\n"
    "    exit      exit this application.\n"
    "    version   show version.\n"
    "    cls       clear screen.\n"
    "              all other string will as be a sql to execute.\n";

// Nothing but blanks and comments.
bool says_nothing(const xstring& line) {
    const char* at = line.data;
    const char* const end = line.data + line.length;
    while (at != end) {
        const char* const behind = db::is_blank(*at) ? at + 1 : db::behind_comment(at, end);
        if (!behind || behind == at) return false;
        at = behind;
    }
    return true;
}

constexpr char cut_text[] =
    "not executed: a line from a terminal has at most 4093 bytes. Longer ones can come from a "
    "file.\n";

}  // namespace

input line_reader::next(xstring& line) {
    try {
        return find(line);
    } catch (const std::bad_alloc&) {
        buffer = {};
        std::fputs("execute failed! a line doesn't fit into the memory: the rest is not read.\n",
                   stdout);
        return input::end;
    }
}

input line_reader::find(xstring& line) {
    if (signalled) return input::interrupted;  // even if the buffer holds more lines
    u64 searched = begin;
    for (;;) {
        const u64 left = buffer.length - searched;
        const void* feed = left ? std::memchr(buffer.data + searched, '\n', left) : nullptr;
        if (feed || (at_end && !needs_feed && begin < buffer.length)) {
            const u64 end = feed ? static_cast<const char*>(feed) - buffer.data : buffer.length;
            line.resize(0);
            if (std::exchange(cut, false))
                std::fputs(cut_text, stdout);
            else
                line.append(util::without_mark({buffer.data + begin, end - begin}));
            begin = feed ? end + 1 : end;
            return input::line;
        }
        if (at_end) return input::end;
        searched = buffer.length;
        if (begin > 0) {  // move the incomplete line to the front
            std::memmove(buffer.data, buffer.data + begin, buffer.length - begin);
            buffer.resize(buffer.length - begin);
            searched -= begin;
            begin = 0;
        }
        if (!wait()) return input::interrupted;
        at_end = !fill();
    }
}

bool line_reader::wait() const {
    std::fflush(stdout);
    sigset_t ends, before;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ends, &before);
    pollfd in{STDIN_FILENO, POLLIN, 0};
    while (!signalled && ppoll(&in, 1, nullptr, &before) < 0 && errno == EINTR) {
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return !signalled;
}

bool line_reader::fill() {
    const u64 had = buffer.length;
    buffer.resize(had + read_length);
    ssize_t got;
    do {
        got = read(STDIN_FILENO, buffer.data + had, read_length);
    } while (got < 0 && errno == EINTR);
    if (got < 0) {
        std::printf("execute failed! the rest can't be read: %s.\n", std::strerror(errno));
        needs_feed = true;
    }
    buffer.resize(had + (got > 0 ? got : 0));
    cut |= may_be_cut(got);
    return got > 0;
}

bool run_command(const xstring& line, const char* version_line) {
    if (says_nothing(line)) return true;
    if (starts_with(line, "help")) {
        std::fputs(help_text, stdout);
    } else if (starts_with(line, "version")) {
        std::fputs(version_line, stdout);
    } else if (starts_with(line, "cls")) {
        std::fputs("\33[2J\33[H", stdout);
    } else {
        return false;
    }
    return true;
}

}  // namespace vor::shell
