#include "server/tools/file_cacher.h"

#include <cstdio>
#include <cstring>
#include <fstream>

#include "disk_adt/rec_file.h"
#include "util/new_file.h"
#include "util/read_file.h"

namespace vor {

using adt::string::xstring;
using disk_adt::rec_file;

namespace {

constexpr u64 most_pending = 1 << 20;

struct place {
    u32 start, length;
};

xstring name_of(const std::string& path, const std::string& end) {
    return (path + end).c_str();
}

// Empty when the file is too short.
std::string bytes_at(const std::string& path, u64 at, u64 length) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file || static_cast<u64>(file.tellg()) < at + length) return {};
    std::string bytes(length, 0);
    file.seekg(at).read(bytes.data(), length);
    return file ? bytes : std::string();
}

}  // namespace

bool cacher::write(const std::string& s) {
    ++records;
    bytes += static_cast<u32>(s.size());
    return true;
}

// ---- writer

bool file_write_cacher::write(const std::string& s) {
    const std::lock_guard hold(mutex);
    return store({&s, 1}) == 1 && cacher::write(s);
}

bool file_write_cacher::cp_write(const std::string& s) {
    {
        const std::lock_guard hold(mutex);
        pending.push_back(s);
        cacher::write(s);
        if (pending.size() % most_pending) return true;
    }
    return cache();
}

bool file_write_cacher::cache() {
    const std::lock_guard hold(mutex);
    std::puts("auto save........");
    const u64 stored = store(pending);
    pending.erase(pending.begin(), pending.begin() + static_cast<i64>(stored));
    std::puts(pending.empty() ? "save finish!" : "save failed!");
    return pending.empty();
}

void file_write_cacher::reset_path(const std::string& to) {
    const std::lock_guard hold(mutex);
    path = to;
    next = 0;
}

u64 file_write_cacher::store(std::span<const std::string> some) {
    if (!per_record) return some.empty() || append(some) ? some.size() : 0;
    u64 stored = 0;
    while (stored < some.size() && store_alone(some[stored])) ++stored;
    return stored;
}

bool file_write_cacher::append(std::span<const std::string> some) const {
    rec_file raw, index;
    if (!raw.open(name_of(path, ".raw"), rec_file::mode::create)) return false;
    if (!index.open(name_of(path, ".idx"), rec_file::mode::create)) return false;
    const u64 start = raw.length(), indexed = index.length() / sizeof(place) * sizeof(place);
    std::vector<iovec> parts;
    std::vector<place> places;
    u64 end = start;
    for (const std::string& record : some) {
        if (end + record.size() > ~u32{0}) return false;
        parts.push_back({const_cast<char*>(record.data()), record.size()});
        places.push_back({static_cast<u32>(end), static_cast<u32>(record.size())});
        end += record.size();
    }
    if (raw.write(start, parts.data(), parts.size()) &&
        index.write(indexed, places.data(), places.size() * sizeof(place)))
        return true;
    (void)index.resize(indexed);  // the caller may retry
    return false;
}

bool file_write_cacher::store_alone(const std::string& record) {
    const auto name = [this] { return name_of(path, "_" + std::to_string(next)); };
    while (disk_adt::file_exists(name())) ++next;
    util::new_file file;
    return file.open(name(), util::new_file::old::stays) &&
           file.write(record.data(), record.size()) && file.finish(false);
}

// ---- reader

std::string file_read_cacher::read(const u32& i) {
    if (per_record) {
        xstring record;
        if (!util::read_file(name_of(path, "_" + std::to_string(i)), record)) return {};
        return {record.data, record.length};
    }
    const std::string entry = bytes_at(path + ".idx", i * sizeof(place), sizeof(place));
    if (entry.empty()) return {};
    place record;
    std::memcpy(&record, entry.data(), sizeof record);
    return bytes_at(path + ".raw", record.start, record.length);
}

}  // namespace vor
