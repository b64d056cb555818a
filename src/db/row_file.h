// Rows written to a text file: CSV, CSVS (CSV whose texts are hexadecimal digits) or SQL.
//
//   CSV   the column names, then a line for each row; nothing is quoted, no line feed at the end;
//         a row whose only cell is empty is written as a separator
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
    // The argument is the separator or, for SQL, the table name.
    row_file(row_format format, const xstring& argument) : format(format), argument(argument) {}
    row_file(const row_file&) = delete;

    // An existing file is refused unless overwrite or append is set; append wins. A failure prints
    // its reason.
    bool open(const xstring& path, bool overwrite, bool append);
    // Writes into a file that the caller has opened and will finish.
    void open(util::new_file& other) { file = &other; }

    // Writes text unchanged, such as the head of an SQL file. False when a write fails; as text is
    // buffered, that may show only in close().
    bool write(const xstring_view& text);
    bool write(const dataset& rows);
    // A new file gets its name only now. False when anything wasn't written, after a message unless
    // the file is the caller's.
    bool close();

private:
    void write_header(const dataset& rows);
    void write_literals(const dataset::row& line);
    void write_cells(const dataset::row& line);
    // Whether a reader would end the cell that begins at this offset too early. A separator follows
    // it, unless it is the last one.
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
    xstring between;  // written before the next row
    xstring buffer;   // not yet written
};

}  // namespace vor::db::disk
