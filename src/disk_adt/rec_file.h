// One open file, read and written at given offsets. All files of a database go through this class.
// Nothing is buffered: what write() took survives the end of the process. A power cut can undo any
// part of what was written since the last sync().

#pragma once

#include <sys/uio.h>

#include <utility>

#include "adt/types.h"
#include "adt/xstring.h"
#include "util/refuse.h"

namespace vor::disk_adt {

class rec_file {
public:
    enum class mode {
        read_only,
        existing,  // fails when there is no such file
        create,    // makes the file when it is missing
        empty,     // makes the file or empties it
    };

    rec_file() = default;
    rec_file(rec_file&& other) noexcept : fd(std::exchange(other.fd, -1)) {}
    rec_file& operator=(rec_file&& other) noexcept {
        std::swap(fd, other.fd);
        return *this;
    }
    ~rec_file() { close(); }

    // Closes what was open before. On failure errno tells why.
    [[nodiscard]] bool open(const adt::string::xstring& path, mode m);
    [[nodiscard]] bool open_unnamed(const adt::string::xstring& directory);
    void close();
    bool is_open() const { return fd >= 0; }

    // Number of bytes read: fewer than n at the end of the file, -1 when reading failed.
    i64 read(u64 at, void* to, u64 n) const;
    // The same into several parts, in a single call: it may read less even before the end.
    i64 read(u64 at, const iovec* parts, u64 count) const;

    // All bytes, or false. The second form writes its parts back to back and modifies them.
    [[nodiscard]] bool write(u64 at, const void* from, u64 n);
    [[nodiscard]] bool write(u64 at, iovec* parts, u64 count);

    [[nodiscard]] bool resize(u64 length);  // new bytes are zeros

    static constexpr u64 unknown = ~u64{0};
    u64 length() const;  // unknown: errno tells why

    // The first offset from `at` on that was ever written, as far as the file system knows: what
    // lies before it is zeros. Past the end of the file when there is none.
    u64 written_from(u64 at) const;

    // Reserves disk space for these bytes, which the file may grow by; its length stays. Also true
    // where the file system doesn't support this.
    [[nodiscard]] bool reserve(u64 from, u64 n);

    [[nodiscard]] bool sync() const;  // puts content and length on the device
    // Starts writing what lies from there on to the device, without waiting for it.
    void send(u64 from = 0) const;

    // False: the file is locked already, or was replaced by another one since it was opened with
    // this path. Closing the file releases the lock.
    [[nodiscard]] bool lock(const adt::string::xstring& path);

private:
    friend class file_map;
    int fd = -1;
};

// A file's content mapped into memory, for reading it once.
class file_map {
public:
    explicit file_map(const rec_file& file);
    ~file_map();
    file_map(const file_map&) = delete;
    file_map& operator=(const file_map&) = delete;

    bool is_whole() const { return size == 0 || data; }  // false: it could not be mapped

    const u8* data = nullptr;
    u64 size = 0;
};

// Both are false when it can't be determined, as when a network is down.
bool file_exists(const adt::string::xstring& path);
bool file_is_missing(const adt::string::xstring& path);

using util::report_errno;

}  // namespace vor::disk_adt
