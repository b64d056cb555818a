#include "disk_adt/undo_log.h"

#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include "disk_adt/record_field.h"

namespace vor::disk_adt {

using adt::string::xstring;

namespace {

constexpr u64 marker = ~u64{0};

// The entries behind the last marker, those cut short left out: [first, last).
void find_unfinished(const file_map& log, u64 entry_len, u64& first, u64& last) {
    first = last = 0;
    while (log.size - last >= sizeof marker) {
        if (get_field<u64>(log.data, last) == marker) {
            first = last += sizeof marker;
        } else if (log.size - last >= entry_len) {
            last += entry_len;
        } else {
            return;
        }
    }
}

// Newest first, so that a range ends as it was before its first change. An entry that claims more
// than it holds is damaged: it stays out.
bool replay(const file_map& log, u64 payload_len, rec_file& data) {
    const u64 entry_len = undo_log::payload_at + payload_len;
    u64 first, last;
    find_unfinished(log, entry_len, first, last);
    while (last > first) {
        const u8* entry = log.data + (last -= entry_len);
        const u64 offset = get_field<u64>(entry, undo_log::offset_at);
        const u64 len = get_field<u64>(entry, undo_log::length_at);
        if (len > payload_len) continue;
        const bool done = len ? data.write(offset, entry + undo_log::payload_at, len)
                              : data.length() <= offset || data.resize(offset);
        if (!done) return false;
    }
    return true;
}

}  // namespace

bool undo_log::recover(const xstring& data_path, u64 payload_len) {
    const xstring log_path = data_path + ".undo.log", backup = log_path + ".bak";
    const bool interrupted = file_exists(backup);
    if (interrupted) {
        const char* gap = payload_len == 8 ? " " : "  ";  // free-slot files always had one blank
        printf(
            "%s%sbackup file is exists, last undo operation is not succefull, will restore it to "
            "log.\n",
            backup.data, gap);
        fflush(stdout);
    }
    rec_file log;
    if (!log.open(interrupted ? backup : log_path, rec_file::mode::existing))
        return errno == ENOENT || report_errno(log_path);
    if (!interrupted) {
        if (!log.length()) return true;
        if (::rename(log_path.data, backup.data) != 0) return report_errno(log_path);
    }
    rec_file data;
    if (!data.open(data_path, rec_file::mode::existing)) return report_errno(data_path);
    const file_map entries(log);
    if (!entries.is_whole()) return report_errno(backup);
    if (!replay(entries, payload_len, data)) return report_errno(data_path);
    // A log beside the backup is older than it, or a part of it.
    if (::unlink(log_path.data) != 0 && errno != ENOENT) return report_errno(log_path);
    return ::unlink(backup.data) == 0 || report_errno(backup);
}

void undo_log::discard(const xstring& data_path) {
    const xstring log_path = data_path + ".undo.log";
    ::unlink(log_path.data);
    ::unlink((log_path + ".bak").data);
}

bool undo_log::create(const xstring& data_path) {
    path = data_path + ".undo.log";
    len = 0;
    if (!file.open(path, rec_file::mode::empty)) return report_errno(path);
    file.close();  // rarely needed again, and descriptors are few
    return true;
}

void undo_log::follow_file(const xstring& data_path) {
    path = data_path + ".undo.log";
}

void undo_log::remove() {
    file.close();
    len = 0;
    if (!path.length) return;
    ::unlink(path.data);
    path.resize(0);
}

bool undo_log::append(const u8* entries, u64 n) {
    if (!file.is_open() && !file.open(path, rec_file::mode::create)) return report_errno(path);
    if (!file.write(len, entries, n)) return report_errno(path);
    len += n;
    return true;
}

bool undo_log::clear() {
    if (!len) return true;
    if (!file.resize(0)) return report_errno(path);
    file.close();
    len = 0;
    return true;
}

}  // namespace vor::disk_adt
