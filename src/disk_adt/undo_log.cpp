#include "disk_adt/undo_log.h"

#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <bit>

#include "disk_adt/record_field.h"
#include "util/progress.h"

namespace vor::disk_adt {

using adt::string::xstring;

namespace {

constexpr u64 marker = ~u64{0};

constexpr u64 sum_at_bit = 16;  // of the length's word

// The checksum of an entry, as if its length word held the length alone. Never 0.
u64 sum_of(const u8* entry, u64 entry_len) {
    u64 sum = entry_len;
    for (u64 at = 0, word = 0; at < entry_len; at += sizeof word, word = 0) {
        memcpy(&word, entry + at, std::min(sizeof word, entry_len - at));
        if (at == undo_log::length_at) word &= (1 << sum_at_bit) - 1;
        sum = (std::rotl(sum, 5) ^ word) * 0x9e3779b97f4a7c15;
    }
    return sum >> sum_at_bit | 1;
}

// Finds the entries after the last marker, without a truncated one at the end: [first, last).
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

// All entries have checksums, or none has. Look at all: any may be lost, and its remains could pass
// for an end of the file.
bool have_sums(const u8* first, const u8* last, u64 entry_len) {
    for (; first < last; first += entry_len) {
        if (get_field<u64>(first, undo_log::length_at) >> sum_at_bit) return true;
    }
    return false;
}

// Newest first, so that a range ends as it was before its first change. An entry that claims more
// than it holds is damaged and skipped.
bool replay(const file_map& log, u64 payload_len, rec_file& data, util::progress progress) {
    const u64 entry_len = undo_log::payload_at + payload_len;
    u64 first, last;
    find_unfinished(log, entry_len, first, last);
    const bool has_sums = have_sums(log.data + first, log.data + last, entry_len);
    while (last > first) {
        progress.show(log.size - last, log.size);
        const u8* entry = log.data + (last -= entry_len);
        const u64 offset = get_field<u64>(entry, undo_log::offset_at);
        u64 len = get_field<u64>(entry, undo_log::length_at);
        if (has_sums) {
            if (len >> sum_at_bit != sum_of(entry, entry_len)) continue;
            len &= (1 << sum_at_bit) - 1;
        }
        if (len > payload_len || (!len && !offset)) continue;
        const bool done = len ? data.write(offset, entry + undo_log::payload_at, len)
                              : data.length() <= offset || data.resize(offset);
        if (!done) return false;
    }
    return true;
}

}  // namespace

bool undo_log::recover(const xstring& data_path, u64 payload_len) {
    const xstring log_path = data_path + ".undo.log", backup = log_path + ".bak";
    const bool interrupted = !file_is_missing(backup);
    if (interrupted) {
        const char* gap = payload_len == 8 ? " " : "  ";  // one blank for a free-slot file
        printf(
            "%s%sbackup file is exists, last undo operation is not succefull, will restore it to "
            "log.\n",
            backup.data, gap);
        fflush(stdout);
    }
    rec_file log;
    if (!log.open(interrupted ? backup : log_path, rec_file::mode::existing))
        return (!interrupted && errno == ENOENT) || report_errno(log_path);
    if (!interrupted) {
        if (!log.length()) return true;
        if (::rename(log_path.data, backup.data) != 0) return report_errno(log_path);
    }
    rec_file data;
    if (!data.open(data_path, rec_file::mode::existing)) return report_errno(data_path);
    const file_map entries(log);
    if (!entries.is_whole()) return report_errno(backup);
    const util::progress progress(data_path, "undoing unfinished changes");
    if (!replay(entries, payload_len, data, progress) || !data.sync())
        return report_errno(data_path);
    // A power cut may undo the removal: an emptied log can't be replayed over later changes.
    if (!log.resize(0) || !log.sync()) return report_errno(backup);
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
    begin(data_path);
    if (!file.open(path, rec_file::mode::empty)) return report_errno(path);
    file.close();  // descriptors are few
    return true;
}

void undo_log::begin(const xstring& data_path) {
    file.close();
    len = synced = 0;
    follow_file(data_path);
}

void undo_log::follow_file(const xstring& data_path) {
    path = data_path + ".undo.log";
}

void undo_log::remove() {
    file.close();
    len = synced = 0;
    if (!path.length) return;
    ::unlink(path.data);
    path.resize(0);
}

bool undo_log::append(u8* entries, u64 n, u64 entry_len) {
    for (u64 at = 0; at < n; at += entry_len) {
        const u64 len = get_field<u16>(entries + at, length_at);
        set_field(entries + at, length_at, len | sum_of(entries + at, entry_len) << sum_at_bit);
    }
    if (!file.is_open() && !file.open(path, rec_file::mode::create)) return report_errno(path);
    if (!file.write(len, entries, n)) {
        report_errno(path);
        return file.resize(len) && false;  // a partial entry could pass for a whole one
    }
    len += n;
    return true;
}

bool undo_log::sync() {
    if (synced == len) return true;
    if (!file.sync()) return false;
    synced = len;
    return true;
}

// Until the truncation is synced, a power cut can bring the entries back, whatever was written
// since. Meanwhile one byte stays: if this process ends, the next opening sees that it has to sync
// the log.
bool undo_log::clear() {
    if (!len) return true;
    if (!file.resize(1) || !file.sync() || !file.resize(0)) return report_errno(path);
    file.close();
    len = synced = 0;
    return true;
}

}  // namespace vor::disk_adt
