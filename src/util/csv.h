// Reader of CSV files: records end at a line feed, cells at a separator of any length.
//
// There is no quoting or escaping: every separator ends a cell, and a carriage return belongs to
// the last one. Empty lines are skipped. A separator at the end of a record adds no cell, with one
// exception: when the record is exactly one cell short of the first one, its last cell is empty.
//
// For other formats, set record_end and the members after it.

#pragma once

#include <memory>

#include "adt/vector.h"
#include "adt/xstring.h"
#include "util/threshold.h"

namespace vor::util {

// A text to read in place of a file. It must outlive its reader.
struct csv_text {
    adt::string::xstring_view text;
};

class csv_rows {
public:
    enum class got { record, end, error };

    static inline threshold default_block{"bytes read from a CSV file at once", 1 << 20, 5};

    // block: bytes to read at a time.
    csv_rows(const adt::string::xstring& path, const adt::string::xstring& separator,
             u64 block = default_block);
    csv_rows(const csv_text& source, const adt::string::xstring& separator);
    ~csv_rows();
    csv_rows(const csv_rows&) = delete;
    csv_rows& operator=(const csv_rows&) = delete;

    // How the text is to be read. Set them before the first record.
    adt::string::xstring record_end = "\n";  // empty: all is one record
    bool skip_blank = true;                  // leave out records without a byte
    bool skip_empty = false;  // leave out empty cells; if none is left, the record is the cell
    u64 width = 0;            // cells of a whole record; 0: as many as the first one has
    // Leave out what other systems add: a byte order mark in front, and the carriage returns of a
    // file whose first line ends in one.
    bool skip_marks = false;

    // False for a directory or device, too.
    bool is_open() const { return file >= 0 || text.data; }

    // The cells of the next record. Those of a file are valid until the next call, those of a text
    // point into it. A read error prints a line.
    got next(adt::vector<adt::string::xstring_view>& cells);

    // Begins anew with the first record.
    bool rewind();

    u64 line() const { return lines; }  // number of the last record's line, from 1

    // These print what is wrong with the last record, and always return false.
    // It has more or fewer cells than the first one.
    bool refuse_width(const adt::vector<adt::string::xstring_view>& cells) const;
    // Notes that quotes are ordinary characters, if it or the first one has any.
    bool note_quotes(const adt::vector<adt::string::xstring_view>& cells) const;

private:
    void drop_marks(const char*& line, u64& length);
    // The next record, without its end; null at the end of the file or after a read error.
    const char* next_line(u64& length);
    bool fill();  // false when nothing more came
    void split(const adt::string::xstring_view& record,
               adt::vector<adt::string::xstring_view>& cells);

    const adt::string::xstring path;
    const adt::string::xstring separator;
    const adt::string::xstring_view text;  // null: read from the file
    const u64 block = 0;
    const int file = -1;
    std::unique_ptr<char[]> buffer;
    u64 capacity = 0;
    const char* data = nullptr;  // the buffer or the text
    u64 begin = 0, end = 0;      // what has been read and not handed out
    u64 lines = 0;
    bool failed = false;
    bool began = false;    // the first line that isn't empty has been read
    bool returns = false;  // it ended in a carriage return
    bool quotes = false;   // a cell of the first record begins with a quote
};

// Whether all records of a CSV file have as many cells as the first one; prints what is wrong.
bool check_csv_or_csvs(const adt::string::xstring& path, const adt::string::xstring& separator);

}  // namespace vor::util
