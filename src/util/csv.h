// Reader of CSV files: records end at a line feed, cells at a separator of any length.
//
// Nothing is quoted or escaped: every separator cuts, and a carriage return belongs to the last
// cell. Empty lines are skipped. A separator at the end of a record adds no cell, with one
// exception: when the record is exactly one cell short of the first one, its last cell is empty.

#pragma once

#include <memory>

#include "adt/vector.h"
#include "adt/xstring.h"

namespace vor::util {

class csv_rows {
public:
    enum class got { record, end, error };

    static constexpr u64 default_block = 1 << 20;

    // block: bytes to read at a time.
    csv_rows(const adt::string::xstring& path, const adt::string::xstring& separator,
             u64 block = default_block);
    ~csv_rows();
    csv_rows(const csv_rows&) = delete;
    csv_rows& operator=(const csv_rows&) = delete;

    bool is_open() const { return file >= 0; }  // false for a directory or device, too

    // The cells of the next record. They point into the reader and last until the next call.
    got next(adt::vector<adt::string::xstring_view>& cells);

    // Begins anew with the first record.
    bool rewind();

    u64 line() const { return lines; }  // where the last record stands, from 1

private:
    // The next line, without its line feed; null at the end of the file or after a read error.
    const char* next_line(u64& length);
    bool fill();  // false when nothing more came
    void split(const adt::string::xstring_view& record,
               adt::vector<adt::string::xstring_view>& cells);

    const adt::string::xstring separator;
    const u64 block;
    int file;
    std::unique_ptr<char[]> buffer;
    u64 capacity = 0;
    u64 begin = 0, end = 0;  // what has been read and not handed out
    u64 width = 0;           // cells of the first record
    u64 lines = 0;
    bool failed = false;
};

// Whether all records of a CSV file have as many cells as the first one; prints what is wrong.
bool check_csv_or_csvs(const adt::string::xstring& path, const adt::string::xstring& separator);

}  // namespace vor::util
