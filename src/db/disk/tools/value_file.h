// A column value file: values of one type as the column stores them, one after the other. Value k
// is meant for row k, counted from 1. An incomplete value at the end is ignored.

#pragma once

#include "adt/vector.h"
#include "disk_adt/rec_file.h"
#include "util/threshold.h"

namespace vor::db::disk {

inline util::threshold bytes_of_values{"bytes of values read at once", 64 << 10, 1};

template <class T>
class value_file {
public:
    explicit value_file(const adt::string::xstring& path) {
        sound = file.open(path, disk_adt::rec_file::mode::read_only);
    }

    // False after the last value, and if the file can't be read.
    bool next(T& v) {
        if (at == block.size && !refill()) return false;
        v = block[at++];
        return true;
    }

    // All values up to the end of the file were read.
    bool is_whole() const { return sound; }

private:
    bool refill() {
        if (!sound) return false;
        block.resize(bytes_of_values / sizeof(T) + 1);
        const i64 got = file.read(offset, block.data, block.size * sizeof(T));
        sound = got >= 0;
        block.size = sound ? got / sizeof(T) : 0;
        offset += block.size * sizeof(T);
        at = 0;
        return block.size;
    }

    disk_adt::rec_file file;
    adt::vector<T> block;
    u64 at = 0;
    u64 offset = 0;
    bool sound;
};

}  // namespace vor::db::disk
