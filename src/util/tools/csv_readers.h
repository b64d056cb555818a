// Reading CSV texts in one call, by the rules of util/csv.h: a whole file or text, the next records
// of an open file, one column by its name, or the pieces between separators.
//
// Rows are vectors or lists of vectors or lists of fields; everything is appended. Fields are
// xstrings or, where the caller gives the text or a buf for it, views that point there. skip_empty
// leaves out empty fields. A file that can't be read prints a line and gives false.

#pragma once

#include <cstdio>

#include "adt/tools/list.h"
#include "adt/vector.h"
#include "algorithm/str.h"
#include "util/csv.h"

namespace vor::util {

using adt::string::xstring;
using adt::string::xstring_view;

bool read_text(const xstring& path, xstring& buf);

template <class Row>
Row& add_row(adt::vector<Row>& rows) {
    rows.push_back(Row());
    return rows[rows.size - 1];
}
template <class Row>
Row& add_row(adt::list_v1<Row>& rows) {
    rows.insert_before(nullptr);
    return rows.tail->value;
}

template <class Row>
void add_fields(const adt::vector<xstring_view>& cells, Row& fields) {
    for (const xstring_view& cell : cells) fields.push_back(typename Row::value_type(cell));
}
template <class Rows>
void add_rows(csv_rows& records, Rows& rows) {
    adt::vector<xstring_view> cells;
    while (records.next(cells) == csv_rows::got::record) add_fields(cells, add_row(rows));
}

// ---- a whole text or file; blank records are left out

template <class Rows>
void split_csv_ex(const char* text, const u64& length, const xstring& record_end,
                  const xstring& separator, const bool& skip_empty, Rows& rows) {
    csv_rows records(csv_text{{text, length}}, separator);
    records.record_end = record_end;
    records.skip_empty = skip_empty;
    add_rows(records, rows);
}

template <class Rows>
bool read_csv_ex(const xstring& path, const xstring& record_end, const xstring& separator,
                 const bool& skip_empty, xstring& buf, Rows& rows) {
    if (!read_text(path, buf)) return false;
    split_csv_ex(buf.data, buf.length, record_end, separator, skip_empty, rows);
    return true;
}

template <class Rows>
bool read_csv_ex(const xstring& path, const xstring& record_end, const xstring& separator,
                 const bool& skip_empty, Rows& rows) {
    xstring buf;
    return read_csv_ex(path, record_end, separator, skip_empty, buf, rows);
}

// The column's name and then its cells. False, with the cells so far, when there is no such column
// or a record is too short for it.
bool read_csv_ex_col(const xstring& path, const xstring& name, const xstring& record_end,
                     const xstring& separator, const bool& skip_empty,
                     adt::vector<xstring>& values);

// ---- from the current position of an open file

// Appends the next record, without its end. True even at the end of the file, false without a file.
bool read_a_line(FILE* file, const xstring& record_end, xstring& line);

// False for a blank record as well as at the end of the file.
template <class Row>
bool read_csv_ex_once(FILE* file, const xstring& record_end, const xstring& separator,
                      const bool& skip_empty, Row& fields) {
    xstring line;
    read_a_line(file, record_end, line);
    csv_rows records(csv_text{line}, separator);
    records.record_end = "";
    records.skip_empty = skip_empty;
    adt::vector<xstring_view> cells;
    records.next(cells);
    add_fields(cells, fields);
    return cells.size > 0;
}

// size bytes and the rest of the record that they end in.
bool read_records(FILE* file, const xstring& record_end, const u64& size, xstring& buf);

// False after a read error. Blank records are rows without fields, or left out with skip_empty. No
// rows can mean blank records as well as the end of the file: feof tells.
template <class Rows>
bool read_csv_ex_some_lines(FILE* file, const xstring& record_end, const xstring& separator,
                            const bool& skip_empty, const u64& size, xstring& buf, Rows& rows) {
    if (!read_records(file, record_end, size, buf)) return false;
    csv_rows records(csv_text{buf}, separator);
    records.record_end = record_end;
    records.skip_blank = records.skip_empty = skip_empty;
    records.width = ~u64{0};  // the first record here isn't the header
    add_rows(records, rows);
    return true;
}

template <class Rows>
bool read_csv_ex_some_lines(FILE* file, const xstring& record_end, const xstring& separator,
                            const bool& skip_empty, const u64& size, Rows& rows) {
    xstring buf;
    return read_csv_ex_some_lines(file, record_end, separator, skip_empty, size, buf, rows);
}

// ---- the pieces of a file between separators; a file without one gives none

template <class Out>
bool read_lines(const xstring& path, const xstring& separator, xstring& buf, Out& pieces) {
    if (!read_text(path, buf)) return false;
    algorithm::str::split(buf, separator, pieces, false);
    return true;
}

template <class Out>
bool read_lines(const xstring& path, const xstring& separator, Out& pieces) {
    xstring buf;
    return read_lines(path, separator, buf, pieces);
}

// Without the empty pieces.
template <class Out>
bool read_csv(const xstring& path, const xstring& separator, xstring& buf, Out& pieces) {
    if (!read_text(path, buf)) return false;
    algorithm::str::split(buf, separator, pieces, true);
    return true;
}

// The same or, if out holds rows, records of fields between commas, without the empty fields.
template <class Out>
bool read_csv(const xstring& path, const xstring& separator, Out& out) {
    xstring buf;
    if constexpr (requires { typename Out::value_type::value_type; })
        return read_csv_ex(path, separator, ",", true, buf, out);
    else
        return read_csv(path, separator, buf, out);
}

}  // namespace vor::util
