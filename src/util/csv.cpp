#include "util/csv.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "algorithm/str.h"
#include "util/read_file.h"
#include "util/refuse.h"

namespace vor::util {

using adt::vector;
using adt::string::xstring;
using adt::string::xstring_view;

namespace {

bool has_quote(const vector<xstring_view>& cells) {
    return std::any_of(cells.begin(), cells.end(),
                       [](const xstring_view& cell) { return cell.length && cell.data[0] == '"'; });
}

}  // namespace

csv_rows::csv_rows(const xstring& path, const xstring& separator, u64 block)
    : path(path), separator(separator), block(std::max<u64>(block, 1)), file(open_to_read(path)) {}

csv_rows::csv_rows(const csv_text& source, const xstring& separator)
    : separator(separator), text(source.text.data ? source.text : "") {
    rewind();
}

csv_rows::~csv_rows() {
    if (file >= 0) close(file);
}

bool csv_rows::rewind() {
    begin = lines = 0;
    data = text.data;
    end = text.length;
    failed = false;
    return text.data || lseek(file, 0, SEEK_SET) == 0;
}

csv_rows::got csv_rows::next(vector<xstring_view>& cells) {
    u64 length = 0;
    const char* line;
    do {
        line = next_line(length);
        if (!line) return failed ? got::error : got::end;
        if (skip_marks && length) drop_marks(line, length);
    } while (length == 0 && skip_blank);
    split({line, length}, cells);
    if (width == 0) {
        width = cells.size;
        quotes = has_quote(cells);
    }
    return got::record;
}

void csv_rows::drop_marks(const char*& line, u64& length) {
    if (lines == 1) {
        const xstring_view content = without_mark({line, length});
        line = content.data;
        length = content.length;
    }
    const bool has_return = length && line[length - 1] == '\r';
    if (!std::exchange(began, true)) returns = has_return;
    length -= returns && has_return;
}

bool csv_rows::refuse_width(const vector<xstring_view>& cells) const {
    refuse("the column count is cant match at line %lu\n", lines);
    return note_quotes(cells);
}

bool csv_rows::note_quotes(const vector<xstring_view>& cells) const {
    if (!quotes && !has_quote(cells)) return false;
    return refuse(
        "note: quotes have no special meaning: they are part of the cell, and a separator between "
        "them ends it\n");
}

const char* csv_rows::next_line(u64& length) {
    for (u64 searched = begin;;) {
        const i64 at =
            algorithm::first(data, i64(searched), i64(end) - 1, record_end.data, record_end.length);
        if (at >= 0) {
            const char* line = data + begin;
            length = u64(at) - begin;
            begin = u64(at) + record_end.length;
            ++lines;
            return line;
        }
        const u64 had = end - begin;
        if (!fill()) break;
        searched = begin + had - std::min(had, record_end.length - 1);  // it may span both reads
    }
    if (failed || begin == end) return nullptr;
    length = end - begin;
    ++lines;
    return data + std::exchange(begin, end);
}

bool csv_rows::fill() {
    if (text.data) return false;
    const u64 had = end - begin;
    if (capacity - had < block) {
        const u64 more = std::max(had + block, capacity * 2);
        std::unique_ptr<char[]> bigger(new char[more]);
        if (had) std::memcpy(bigger.get(), &buffer[begin], had);
        buffer = std::move(bigger);
        capacity = more;
    } else if (begin) {
        std::memmove(&buffer[0], &buffer[begin], had);
    }
    data = buffer.get();
    begin = 0;
    end = had;
    ssize_t came;
    do {
        came = read(file, &buffer[end], block);
    } while (came < 0 && errno == EINTR);
    if (came < 0) {
        failed = true;
        if (file >= 0) report_errno(path);
    }
    if (came <= 0) return false;
    end += came;
    return true;
}

void csv_rows::split(const xstring_view& record, vector<xstring_view>& cells) {
    cells.resize(0);
    u64 from = 0;
    algorithm::str::each_occurrence(record, separator, [&](u64 at) {
        if (at > from || !skip_empty) cells.push_back({record.data + from, at - from});
        from = at + separator.length;
    });
    const bool one_short = from > 0 && cells.size + 1 == width && !skip_empty;
    if (from < record.length || one_short)
        cells.push_back({record.data + from, record.length - from});
    else if (cells.size == 0 && record.length)
        cells.push_back(record);
}

bool check_csv_or_csvs(const xstring& path, const xstring& separator) {
    csv_rows records(path, separator);
    records.skip_marks = true;
    vector<xstring_view> cells;
    csv_rows::got got;
    while ((got = records.next(cells)) == csv_rows::got::record)
        if (cells.size != records.width) return records.refuse_width(cells);
    // A file that isn't open gives an error, too.
    return got == csv_rows::got::end ||
           refuse("unable check csv/csvs when open file: %.*s\n", path);
}

}  // namespace vor::util
