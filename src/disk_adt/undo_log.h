// Undo log of one record file: the old bytes of what an unfinished operation wrote into it.
//
//   entry    u64 offset in the file | u16 length | 6 bytes sum | payload, always payload_len long
//   marker   u64 0xFFFFFFFFFFFFFFFF: the entries before it belong to a finished operation
//
// An entry of length 0 stands for the end of the file: what was appended there is cut off again.
//
// Nearly always the log is empty: changes reach the file after they are in the journal. Only an
// operation that outgrows the memory writes earlier, its old bytes here first. Such entries stay
// until the journal begins anew, also when their operation has ended: whoever repeats the journal
// undoes them first. That is why no markers are written; a log that has some, or no sums, is read,
// too. After a power cut, sums tell the entries that were on their way to the device: what they
// cover had not been overwritten yet.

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

    // Before a file is used: writes back what stands behind the last marker, newest first, and
    // leaves no log. A log is moved to its name with .bak while it is replayed; one that is found
    // there was not finished, which is told on standard output. False: reading or writing failed,
    // the file must not be used.
    [[nodiscard]] static bool recover(const adt::string::xstring& data_path, u64 payload_len);

    // For a file that is made anew: removes what an older one of that name left behind.
    static void discard(const adt::string::xstring& data_path);

    // An empty log, for a new data file or one that exists. That one's log file is made when there
    // is something to write, which is rare.
    [[nodiscard]] bool create(const adt::string::xstring& data_path);
    void begin(const adt::string::xstring& data_path);
    void follow_file(const adt::string::xstring& data_path);  // both were renamed
    void remove();

    // Whole entries, in one write. Gives them their sums.
    [[nodiscard]] bool append(u8* entries, u64 n, u64 entry_len);
    [[nodiscard]] bool sync();  // only then may the data be written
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
