// A file for use outside the database. It gets its name when all of it is on the device: a failure
// or kill before that leaves no part of it, and leaves an older file of that name as it was.
//
//   new_file file;
//   if (!file.open(path, new_file::old::stays)) ...    // errno tells why, here and below
//   if (!file.write(bytes, n) || !file.finish()) ...
//
// Until then it has no name or, where the file system doesn't support that, a temporary one in the
// same directory.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::util {

adt::string::xstring directory_of(const adt::string::xstring& path);

// Flushes a directory to the device: the names of its files, not their content. Also true where the
// file system can't sync directories, as in folders shared with a virtual machine.
[[nodiscard]] bool sync_dir(const adt::string::xstring& directory);

// Opens an unnamed file on that directory's file system, to read and write. Returns its descriptor
// or -1.
int open_unnamed(const adt::string::xstring& directory);

// Removes what a killed process left there: even an unnamed file can need a name for a moment.
void remove_temporaries(const adt::string::xstring& directory);

class new_file {
public:
    // What happens to an existing file of that name.
    enum class old {
        stays,    // the new one is refused: EEXIST
        goes,     // it is replaced; the new one takes over its owner and access rights
        goes_on,  // what is written is appended to it, at once
    };

    new_file() = default;
    ~new_file();
    new_file(const new_file&) = delete;
    new_file& operator=(const new_file&) = delete;

    // A device or a pipe isn't replaced but written to directly.
    [[nodiscard]] bool open(const adt::string::xstring& path, old existing);

    // A file that never gets a name, on that directory's file system.
    [[nodiscard]] bool open_unnamed(const adt::string::xstring& directory);

    [[nodiscard]] bool write(const void* from, u64 n);  // appends
    [[nodiscard]] bool overwrite(u64 at, const void* from, u64 n);
    u64 length() const { return end; }
    bool is_whole() const;  // false: one of these has failed

    // All that was written, mapped into memory. Null when it is empty or can't be mapped.
    adt::string::xstring_view content();

    // Also false if an earlier write failed. Without synced, a power cut may leave a part of it.
    [[nodiscard]] bool finish(bool synced = true);

private:
    bool take_name();
    bool fail();

    int fd = -1;
    int reason = 0;  // errno of the first failure
    u64 end = 0;
    bool replaces = false;
    adt::string::xstring directory;
    adt::string::xstring place;      // empty: it has its name or needs none
    adt::string::xstring temporary;  // the name until then, if it has one
    void* map = nullptr;
    u64 mapped = 0;
};

}  // namespace vor::util
