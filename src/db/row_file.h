// Rows written to a text file: CSV, CSVS (CSV whose texts are hexadecimal digits) or SQL.
//
//   CSV   the column names, then a line for each row; nothing is quoted, no line feed at the end;
//         the only cell of a row, when it is empty, has a separator behind it
//   SQL   a head, then for each row an insert statement on a line of its own
//
// An open file takes any number of result sets with the same columns.

#pragma once

#include "db/dataset.h"
#include "util/new_file.h"

namespace vor::db::disk {

enum class row_format : u8 { csv, csvs, sql };

class row_file {
public:
    // The argument is the separator, for SQL the table.
    row_file(row_format format, const xstring& argument) : format(format), argument(argument) {}
    row_file(const row_file&) = delete;

    // An existing file is refused unless overwrite or append is set; append wins. A failure prints
    // its reason.
    bool open(const xstring& path, bool overwrite, bool append);
    // Or writes into a file that somebody else has open and finishes.
    void open(util::new_file& other) { file = &other; }

    // Text as it is: the head of an SQL file. False as soon as anything can't be written.
    bool write(const xstring_view& text);
    bool write(const dataset& rows);
    // Only now there is a file of that name. False, after a message, when anything is missing.
    bool close();

private:
    void write_header(const dataset& rows);
    void write_literals(const dataset::row& line);
    void write_cells(const dataset::row& line);
    // Whether a reader would end the cell from there on somewhere else than at its end, which the
    // separator follows, unless it is the last one.
    bool is_cut(u64 from, bool last) const;
    bool flush();
    bool refuse_existing() const;

    const row_format format;
    const xstring argument;
    xstring path;
    util::new_file own;
    util::new_file* file = nullptr;
    bool has_header = false;
    bool cut_names = false;
    bool cut_texts = false;  // which csvs would keep whole
    bool cut_cells = false;
    xstring between;  // stands in front of the next row
    xstring buffer;   // not yet in the file
};

}  // namespace vor::db::disk
