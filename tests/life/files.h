// What is wrong with the files of a closed database, or nothing: each file must belong to an
// existing column, and each record must be in its tree or free, exactly once.

#pragma once

#include <fstream>
#include <set>

#include "disk_adt/node_layout.h"
#include "model.h"

namespace life {

namespace fs = std::filesystem;

inline std::string bytes_of(const fs::path& file) {
    std::string bytes(fs::file_size(file), '\0');
    std::ifstream(file, std::ios::binary).read(bytes.data(), std::streamsize(bytes.size()));
    return bytes;
}

// A record file with its free slots.
inline std::string lost_records(const fs::path& records, const fs::path& free_slots, u32 length) {
    using namespace vor::disk_adt;
    const std::string nodes = bytes_of(records), slots = bytes_of(free_slots);
    std::set<i64> seen;
    std::vector<i64> next{get_field<i64>(nodes.data(), 0)};
    for (u64 i = get_field<u64>(slots.data(), 0); i; --i)
        if (!seen.insert(get_field<i64>(slots.data(), 8 * i)).second)
            return " has a slot free twice";
    const u64 free_count = seen.size();
    while (!next.empty()) {
        const i64 at = next.back();
        next.pop_back();
        if (at == no_node) continue;
        if (!seen.insert(at).second) return " has a record twice";
        if (u64(at) + length + 8 > nodes.size()) return " has a link that leads nowhere";
        for (const u64 side : {left_at, right_at})
            next.push_back(get_field<i64>(nodes.data() + 8 + at, side));
    }
    const u64 all = (nodes.size() - 8) / length;
    return all == seen.size() ? ""
                              : " has " + std::to_string(all) + " records, " +
                                    std::to_string(seen.size() - free_count) + " of them in use, " +
                                    std::to_string(free_count) + " free";
}

inline std::string file_faults(const world& w) {
    constexpr u32 entry_sizes[] = {
#define VOR_ENTRY_SIZE(T, ...) sizeof(vor::db::field_sv<T>),
        VOR_COLUMN_TYPES(VOR_ENTRY_SIZE)
#undef VOR_ENTRY_SIZE
    };
    std::set<std::string> known{"qdb/meta", "qdb/meta.undo.log"};
    std::string out;
    for (const auto& [name, t] : w) {
        const std::string dir = "qdb/" + name;
        known.insert({dir, dir + "/meta", dir + "/meta.undo.log"});
        for (const auto& [column, c] : t->columns) {
            const std::string path = dir + '/' + column;
            const auto check = [&, type = c.type](const char* records, const char* free_slots,
                                                  bool sized) {
                known.insert({path + records, path + free_slots});
                const vor::disk_adt::node_layout node{entry_sizes[type], sized};
                const std::string fault =
                    lost_records(path + records, path + free_slots, node.rec_len());
                if (!fault.empty()) out += path + records + fault + '\n';
            };
            check(".dt", ".us", true);
            if (c.slots)
                known.insert(path + ".ih");
            else
                check(".ix", ".iu", false);
        }
    }
    // A killed restore leaves its archive behind: there are no unnamed files here (kill_at.cpp).
    for (const auto& file : fs::recursive_directory_iterator("qdb"))
        if (!known.count(file.path()) &&
            file.path().filename().string().compare(0, 5, ".new-") != 0)
            out += file.path().string() + " is left over\n";
    return out;
}

}  // namespace life
