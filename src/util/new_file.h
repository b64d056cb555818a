// A file for somebody outside. It takes its name when all of it is on the device: whatever fails or
// is killed before that leaves no part of it, and an older file of that name as it was.
//
//   new_file file;
//   if (!file.open(path, new_file::old::stays)) ...    // errno tells why, here and below
//   if (!file.write(bytes, n) || !file.finish()) ...
//
// Until then it has no name at all or, where the file system knows no such files, one beside its
// place.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::util {

adt::string::xstring directory_of(const adt::string::xstring& path);

// What a directory says about its files is on the device: their names, not their content. True,
// too, where the file system knows nothing to sync, as that of folders shared with a virtual
// machine.
[[nodiscard]] bool sync_dir(const adt::string::xstring& directory);

// A file without a name on the disk of that directory, to read and write: its descriptor, or -1.
int open_unnamed(const adt::string::xstring& directory);

// Names that a killed process may have left there: what has no name can need one for a moment.
void remove_temporaries(const adt::string::xstring& directory);

class new_file {
public:
    // What becomes of a file that has the name already.
    enum class old {
        stays,    // the new one is refused: EEXIST
        goes,     // it is replaced, its owner and access rights stay
        goes_on,  // what is written is appended to it, at once
    };

    new_file() = default;
    ~new_file();
    new_file(const new_file&) = delete;
    new_file& operator=(const new_file&) = delete;

    // A device or a pipe isn't replaced but written to, at once.
    [[nodiscard]] bool open(const adt::string::xstring& path, old existing);

    // A file that never gets a name, on the disk of that directory.
    [[nodiscard]] bool open_unnamed(const adt::string::xstring& directory);

    [[nodiscard]] bool write(const void* from, u64 n);  // behind what was written so far
    [[nodiscard]] bool overwrite(u64 at, const void* from, u64 n);
    u64 length() const { return end; }
    bool is_whole() const;  // false: one of these has failed

    // All that was written, as memory. Without data when it can't be mapped, or is empty.
    adt::string::xstring_view content();

    // False also when a write had failed. Without synced, a power cut may leave a part of it.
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
