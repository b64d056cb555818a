#include "util/tools/csv_readers.h"

#include <algorithm>

#include "util/read_file.h"
#include "util/refuse.h"

namespace vor::util {

namespace {

// Reads on until the text ends with record_end, and removes that. It can't begin before from.
void read_record(FILE* file, const xstring& record_end, xstring& text, u64 from) {
    for (int c; (c = std::getc(file)) != EOF;) {
        const char byte = char(c);
        text.append(&byte, 1);
        const xstring_view record(text.data + from, text.length - from);
        if (record_end.length == 0 || !algorithm::str::ends_with(record, record_end)) continue;
        text.resize(text.length - record_end.length);
        return;
    }
}

}  // namespace

bool read_text(const xstring& path, xstring& buf) {
    return read_file(path, buf) || refuse("unable to open file %.*s\n", path);
}

bool read_csv_ex_col(const xstring& path, const xstring& name, const xstring& record_end,
                     const xstring& separator, const bool& skip_empty,
                     adt::vector<xstring>& values) {
    csv_rows records(path, separator);
    if (!records.is_open()) return refuse("unable to open file %.*s\n", path);
    records.record_end = record_end;
    records.skip_empty = skip_empty;

    adt::vector<xstring_view> cells;
    if (records.next(cells) != csv_rows::got::record) return false;
    const u64 column = u64(std::find(cells.begin(), cells.end(), name) - cells.begin());
    csv_rows::got got = csv_rows::got::record;
    while (got == csv_rows::got::record) {
        if (column >= cells.size) return false;
        values.push_back(xstring(cells[column]));
        got = records.next(cells);
    }
    return got == csv_rows::got::end;
}

bool read_a_line(FILE* file, const xstring& record_end, xstring& line) {
    if (file) read_record(file, record_end, line, line.length);
    return file;
}

bool read_records(FILE* file, const xstring& record_end, const u64& size, xstring& buf) {
    if (!file) return false;
    buf.resize(size);
    const u64 came = size ? std::fread(buf.data, 1, size, file) : 0;
    buf.resize(came);
    u64 last = 0;  // where the last record begins; its end may have been read in part
    algorithm::str::each_occurrence(buf, record_end,
                                    [&](u64 at) { last = at + record_end.length; });
    read_record(file, record_end, buf, last);
    return !std::ferror(file);
}

}  // namespace vor::util
