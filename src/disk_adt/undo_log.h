// Undo log of one record file: the old bytes of what an unfinished operation has overwritten in it.
//
//   entry    u64 offset in the file | u16 length | 6 bytes checksum | payload_len bytes of payload
//   marker   u64 0xFFFFFFFFFFFFFFFF: the entries before it belong to a finished operation
//
// An entry of length 0 says where the file ended: undoing it truncates the file there.
//
// The log is nearly always empty: changes reach the file after they are in the journal. Only an
// operation that outgrows the memory writes to the file earlier, after saving the old bytes here.
// Such entries stay until the next flush, even when their operation has ended: they are undone
// before the journal is replayed. That is why no markers are written; logs with markers or without
// checksums can still be read. After a power cut, a wrong checksum marks an entry that had not
// fully reached the device: what it covers had not been overwritten yet.

#pragma once

#include "adt/types.h"
#include "adt/xstring.h"
#include "disk_adt/rec_file.h"

namespace vor::disk_adt {

class undo_log {
public:
    // Where the parts of an entry lie.
    static constexpr u64 offset_at = 0;
    static constexpr u64 length_at = 8;
    static constexpr u64 payload_at = 16;

    // Call before a file is used: writes back the entries after the last marker, newest first, and
    // removes the log. The log is renamed to .bak while it is replayed; an existing .bak means that
    // a replay was interrupted, which is reported on standard output. False: reading or writing
    // failed, the file must not be used.
    [[nodiscard]] static bool recover(const adt::string::xstring& data_path, u64 payload_len);

    // For a new file: removes the logs that an older one of that name left behind.
    static void discard(const adt::string::xstring& data_path);

    // Start an empty log, for a new data file or an existing one, whose log file is made when
    // something is written, which is rare.
    [[nodiscard]] bool create(const adt::string::xstring& data_path);
    void begin(const adt::string::xstring& data_path);
    void follow_file(const adt::string::xstring& data_path);  // both were renamed
    void remove();

    // Appends whole entries in one write and sets their checksums.
    [[nodiscard]] bool append(u8* entries, u64 n, u64 entry_len);
    [[nodiscard]] bool sync();  // must come before the data is written
    u64 length() const { return len; }
    const rec_file& entries() const { return file; }  // open while the length isn't 0

    [[nodiscard]] bool clear();

private:
    adt::string::xstring path;
    rec_file file;
    u64 len = 0;
    u64 synced = 0;
};

}  // namespace vor::disk_adt
