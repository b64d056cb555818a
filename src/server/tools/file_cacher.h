// Records of any bytes in files, numbered from 0 in the order in which they were written.
//
//   one file for all
//     PATH.raw   the records, one after another
//     PATH.idx   for each record: u32 where it begins in PATH.raw | u32 length
//   one file for each
//     PATH_N     record N
//
// A writer appends to existing records. PATH.raw ends below 4 GiB.

#pragma once

#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "adt/types.h"

namespace vor {

// Only counts.
class cacher {
public:
    virtual ~cacher() = default;
    virtual bool write(const std::string& s);
    virtual std::string read(const u32&) { return {}; }

    u32 records = 0;
    u32 bytes = 0;  // wraps
};

// Any number of threads may share one. False: a record isn't in its file.
class file_write_cacher : public cacher {
public:
    file_write_cacher(const std::string& path, const bool& per_record)
        : path(path), per_record(per_record) {}
    ~file_write_cacher() override { cache(); }

    bool write(const std::string& s) override;  // into the file, at once

    // Keeps the record for the next cache(), which runs by itself when 1,048,576 are kept. That is
    // far faster for short records.
    bool cp_write(const std::string& s);
    // Writes what cp_write() has kept. Records that couldn't be written stay: free some space, or
    // set another path, and call it again.
    bool cache();

    void reset_path(const std::string& to);

private:
    u64 store(std::span<const std::string> some);  // returns how many were written
    bool append(std::span<const std::string> some) const;
    bool store_alone(const std::string& record);

    std::mutex mutex;
    std::string path;
    const bool per_record;
    std::vector<std::string> pending;
    u32 next = 0;  // all files for records with a lower number exist
};

class file_read_cacher : public cacher {
public:
    file_read_cacher(const std::string& path, const bool& per_record)
        : path(path), per_record(per_record) {}

    std::string read(const u32& i) override;  // empty also when there is no such record

private:
    const std::string path;
    const bool per_record;
};

}  // namespace vor
