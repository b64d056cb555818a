#include "db/disk/catalogue.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <new>

#include "db/disk/column_files.h"
#include "disk_adt/record_field.h"
#include "util/refuse.h"

namespace vor::db::disk {

using disk_adt::rec_file;

namespace {

constexpr const char* meta_file = "meta";
constexpr const char* log_file = "meta.undo.log";
constexpr const char* backup_file = "meta.undo.log.bak";

constexpr u64 record_slot = 3;
constexpr u64 record_name = 11;
constexpr u64 record_details = 267;
constexpr u64 record_length = 293;
static_assert(record_details + catalogue::column_details == record_length);

constexpr u64 text_details = 6;

// How many bytes of a column's details go to its slot: for a text column, the rest stays as it was.
u64 written_length(const u8* details, u64 all) {
    return all && details[2] == kind_string ? text_details : all;
}

void put_name(const xstring_view& name, u8* field) {
    const u64 n = name.length < catalogue::name_length ? name.length : catalogue::name_length;
    std::memset(field, 0, catalogue::name_length);
    if (n) std::memcpy(field, name.data, n);
}

bool write_op(rec_file& log, catalogue::op code) {
    const u8 bytes[record_slot] = {u8(code), u8(code), u8(code)};
    return log.write(0, bytes, sizeof bytes);
}

xstring get_name(const u8* field) {
    const char* text = reinterpret_cast<const char*>(field);
    return xstring(text, ::strnlen(text, catalogue::name_length));
}

}  // namespace

catalogue::catalogue(const xstring& directory, u64 details)
    : dir(directory), detail_length(details), failed(directory) {}

bool catalogue::exists(const xstring& dir) {
    return disk_adt::file_exists(path_of(dir, meta_file));
}

bool catalogue::create(const adt::vector<xstring>& names) {
    failed = path_of(dir, meta_file);
    if (!meta.open(failed, rec_file::mode::create)) return false;
    for (u64 i = 0; i < names.size; ++i) {
        if (!write(i, names[i], nullptr)) return false;
    }
    // The catalogue counts only once it has its full length.
    if ((names.size && !meta.sync()) || !meta.resize(slot_count * (name_length + detail_length)))
        return false;
    failed = path_of(dir, log_file);
    // An existing record belongs to slots that are gone.
    return log.open(failed, rec_file::mode::create) && (log.length() == 0 || disarm(false));
}

bool catalogue::is_cut(const xstring& dir) {
    rec_file file;
    return file.open(path_of(dir, meta_file), rec_file::mode::existing) &&
           file.length() < slot_count * name_length;
}

bool catalogue::open(owner& files) {
    failed = path_of(dir, meta_file);
    if (!meta.open(failed, rec_file::mode::existing)) return false;
    if (meta.length() < slot_count * (name_length + detail_length)) return errno = 0, false;
    failed = path_of(dir, log_file);
    if (!log.open(failed, rec_file::mode::existing)) return false;
    failed = dir;
    if (!repair(files)) return false;
    failed = path_of(dir, meta_file);
    return read_slots();
}

xstring catalogue::failure() const {
    return failed + ": " + (errno ? std::strerror(errno) : "a part of it is missing");
}

const catalogue::slot* catalogue::find(const xstring_view& name) const {
    for (const slot& s : slots) {
        if (s.name == name) return &s;
    }
    return nullptr;
}

bool catalogue::read_slots() {
    constexpr u64 at_once = 128;
    u8 bytes[at_once * (name_length + column_details)];
    const u64 length = name_length + detail_length;
    adt::vector<slot> found;
    for (u64 from = 0;; from += at_once) {
        from = meta.written_from(from * length) / length;
        if (from >= slot_count) {
            slots.swap(found);
            return true;
        }
        const u64 n = std::min(at_once, slot_count - from);
        if (meta.read(from * length, bytes, n * length) != i64(n * length)) return false;
        for (u64 i = 0; i < n; ++i) {
            const u8* at = bytes + i * length;
            if (!at[0]) continue;
            slot s{from + i, get_name(at), {}};
            std::memcpy(s.details, at + name_length, detail_length);
            found.push_back(std::move(s));
        }
    }
}

u64 catalogue::free_slot(u64 wanted) const {
    u64 free = 0;
    for (const slot& s : slots) {
        if (s.index == wanted) return none;
        free += s.index == free;
    }
    if (wanted != none) free = wanted;
    return free < slot_count ? free : none;
}

bool catalogue::refuse_file(const char* file) const {
    return util::report_errno(path_of(dir, file));
}

bool catalogue::write(u64 index, const xstring_view& name, const u8* details) {
    u8 bytes[name_length + column_details];
    put_name(name, bytes);
    const u64 n = written_length(details, detail_length);
    if (n) std::memcpy(bytes + name_length, details, n);
    if (!meta.write(index * (name_length + detail_length), bytes, name_length + n))
        return refuse_file(meta_file);

    u64 at = 0;
    while (at < slots.size && slots[at].index < index) ++at;
    if (at == slots.size || slots[at].index != index) {
        slots.push_back(slot{index, {}, {}});
        for (u64 i = slots.size - 1; i > at; --i) std::swap(slots[i], slots[i - 1]);
    }
    slots[at].name = get_name(bytes);
    if (n) std::memcpy(slots[at].details, details, n);
    return true;
}

bool catalogue::rename(u64 index, const xstring_view& name) {
    u8 bytes[name_length];
    put_name(name, bytes);
    if (!meta.write(index * (name_length + detail_length), bytes, name_length) ||
        (name.length && !meta.sync()))  // before the files follow
        return refuse_file(meta_file);
    for (slot& s : slots) {
        if (s.index == index) s.name = get_name(bytes);
    }
    return true;
}

bool catalogue::clear(u64 index) {
    if (!rename(index, {})) return false;
    u64 kept = 0;
    for (u64 i = 0; i < slots.size; ++i) {
        if (slots[i].index != index) std::swap(slots[kept++], slots[i]);
    }
    slots.resize(kept);
    return true;
}

// The op bytes are written last: a record counts only once it is complete. Writing the body clears
// them, so a body is never read under the code of an earlier change.
bool catalogue::arm(op code, u64 index, const slot* before) {
    u8 record[record_length] = {};
    disk_adt::set_field(record, record_slot, index);
    if (before) {
        put_name(before->name, record + record_name);
        std::memcpy(record + record_details, before->details, detail_length);
    }
    if (!log.write(0, record, sizeof record) || !write_op(log, code)) return false;
    armed = code;
    return true;
}

// False: the record still counts; the next try writes again what a failed sync has lost. Until
// clearing the first byte is synced, a power cut can undo it, whatever happened since. So the other
// two stay until then: if this process ends, the next opening sees that it has to sync the log.
bool catalogue::disarm(bool lasts) {
    if (log.write(0, "", 1) && (!lasts || log.sync())) {
        armed = op::finished;
        (void)write_op(log, armed);
        return true;
    }
    (void)write_op(log, armed);
    return false;
}

// Syncs the files that a change is about to bring in: a table's directory or a built column. Those
// of an install are on the device already.
bool catalogue::sync_new(op code, const xstring_view& name) const {
    if (detail_length) return code == op::install || sync_files(dir, ".new");
    return code != op::make || sync_files(path_of(dir, name), "");
}

// False: it failed, and must succeed before anything else happens.
bool catalogue::repair(owner& files) {
    const xstring backup = path_of(dir, backup_file);
    u8 record[record_length] = {};
    if (log.read(0, record, sizeof record) < 0) return false;
    // The file may still hold what a failed disarm() has written.
    if (is_half_way()) std::memset(record, int(armed), record_slot);
    const bool counts = record[0] && record[0] == record[1] && record[1] == record[2];
    if (counts) {
        // The record must be on the device before files change, and its sync may have failed.
        if (!log.write(0, record, sizeof record) || !log.sync()) return false;
        armed = op(record[0]);
        if (disk_adt::file_exists(backup)) {
            std::printf(
                "%s%s backup file is exists, last undo operation is not succefull, "
                "will restore it to log.\n",
                backup_file, detail_length ? "" : " db");
        }
        if (!put_right(record, files)) return false;
        // A record that stayed would be carried out again: on a restored catalogue, or with the new
        // files that a later change is building. The files that it brings in are synced already.
        if (!meta.sync() || !sync_dir(dir)) return false;
    }
    if ((record[0] || record[1] || record[2]) && !disarm(true)) return false;
    armed = op::finished;
    ::unlink(backup.data);
    return true;
}

// Completes or undoes the change in a record. False: its slot or files could not be changed.
bool catalogue::put_right(const u8* record, owner& files) {
    const u64 index = disk_adt::get_field<u64>(record, record_slot);
    const u64 at = index * (name_length + detail_length);
    u8 name[name_length] = {};
    if (index >= slot_count) return true;
    if (meta.read(at, name, sizeof name) < 0) return false;
    const xstring now = get_name(name);
    const xstring before = get_name(record + record_name);
    const u8* details = record + record_details;
    switch (op(record[0])) {
        case op::make:
            return (!now.length || files.remove_files(now)) && sync_dir(dir) && clear(index);
        case op::rename:
            // The slot gets the old name last: until then it says where the files may be.
            return (now == before || files.move_files(now, before)) && sync_dir(dir) &&
                   rename(index, before);
        case op::drop:
            return clear(index) && files.remove_files(before);
        case op::alter:
            return files.bring_back_files(now) &&
                   meta.write(at + name_length, details, written_length(details, detail_length));
        case op::install:
            return files.install_files();
        default:
            return true;
    }
}

// Arms the record and returns its slot. none: refused, after a message unless the name is unknown.
u64 catalogue::begin(op code, const xstring_view& name, bool lasts, u64 wanted) {
    const slot* before = nullptr;
    u64 index = 0;
    if (code == op::make) {
        index = free_slot(wanted);
        if (index == none)
            util::refuse("%.*s can't hold any more %s.\n", dir,
                         detail_length ? "columns" : "tables");
    } else if (code != op::install) {
        before = find(name);
        index = before ? before->index : none;
    }
    if (index == none) return none;
    if (lasts && !sync_new(code, name)) {
        util::report_errno(dir);
        return none;
    }
    if (arm(code, index, before) && (!lasts || log.sync())) return index;
    refuse_file(log_file);
    if (is_half_way()) (void)disarm(lasts);
    return none;
}

bool catalogue::finish(bool lasts) {
    return ((!lasts || (meta.sync() && sync_dir(dir))) && disarm(lasts)) || util::report_errno(dir);
}

bool catalogue::go_on(owner& files) {
    if (!is_half_way()) return true;
    const op code = armed;
    try {
        if (repair(files) && read_slots()) return true;
    } catch (const std::bad_alloc&) {
    }
    armed = code;  // also if the files are right, but the slots couldn't be read
    return false;
}

bool catalogue::change(op code, const xstring_view& name, owner& files,
                       const std::function<bool(u64 slot)>& work, u64 wanted) {
    if (!go_on(files)) return util::refuse("%.*s: an earlier change is unfinished.\n", dir);
    const u64 said = util::lines_said();
    try {
        const u64 slot = begin(code, name, files.lasts, wanted);
        if (slot != none && work(slot) && finish(files.lasts)) return true;
        if (slot != none && said == util::lines_said()) util::report_errno(dir);
    } catch (const std::bad_alloc&) {
        util::refuse("%.*s: the change needs more memory than is free.\n", dir);
    }
    if (!is_half_way()) return false;

    const bool wins = armed == op::drop || armed == op::install;
    files.close_files();
    if (!go_on(files))
        util::refuse("%.*s: the change will be %s later.\n", dir, wins ? "completed" : "undone");
    return wins;
}

void pack(const column_def& column, u8* details) {
    const val_info& type = column.type;
    const fd_opt& opt = column.opt;
    const u8 bytes[] = {type.size,     type.sign,      type.type,      opt.allow_repeat,
                        opt.allow_inc, opt.allow_null, opt.range_full, opt.range_ate_f,
                        opt.dis_ate_u, opt.dis_ate_r};
    std::memcpy(details, bytes, sizeof bytes);
    disk_adt::set_field(details, 10, opt.min);
    // A range from 0 to 0 is empty, and details of all zeros count as damage: write the default.
    disk_adt::set_field(details, 18, opt.min || opt.max ? opt.max : fd_opt().max);
    if (!type.is_integer()) std::memset(details + text_details, 0, 20);  // no range
}

// An invalid size is read as the nearest one that its kind has, but for a float as a double's.
static val_info type_in(const u8* details) {
    // Only damage leaves all zeros behind a name: no integer has the range from 0 to 0.
    if (std::all_of(details, details + catalogue::column_details, [](u8 b) { return b == 0; }))
        return {};
    const u8 size = details[0];
    const u8 kind = details[2];
    if (kind == kind_integer) return {std::min<u8>(size, 3), details[1], kind};
    if (kind == kind_float) return {u8(size == 2 ? 2 : 3), sign_none, kind};
    if (kind == kind_string) return {std::clamp<u8>(size, 4, 10), sign_none, kind};
    return {11, sign_none, kind};
}

column_def unpack(const u8* details) {
    return {type_in(details),
            {.allow_repeat = details[3] != 0,
             .allow_inc = details[4] != 0,
             .allow_null = details[5] != 0,
             .range_full = details[6] != 0,
             .range_ate_f = details[7] != 0,
             .dis_ate_u = details[8] != 0,
             .dis_ate_r = details[9] != 0,
             .min = disk_adt::get_field<u64>(details, 10),
             .max = disk_adt::get_field<u64>(details, 18)}};
}

}  // namespace vor::db::disk
