#include "db/row_file.h"

#include <cerrno>

#include "algorithm/str.h"
#include "util/refuse.h"
#include "util/threshold.h"

namespace vor::db::disk {

using algorithm::str::find_first;
using algorithm::str::hex_from_raw;

namespace {

util::threshold write_size{"bytes of rows written at once", 1 << 20, 10};
constexpr const char* format_names[] = {"csv", "csvs", "sql"};

}  // namespace

bool row_file::refuse_existing() const {
    return util::refuse("exists %s file named %.*s\n", format_names[u8(format)], path);
}

bool row_file::open(const xstring& name, bool overwrite, bool append) {
    using old = util::new_file::old;
    path = name;
    if (!own.open(path, append ? old::goes_on : overwrite ? old::goes : old::stays)) {
        if (errno == EEXIST) return refuse_existing();
        const int reason = errno;
        util::refuse("open file named %.*s failed.\n", path);
        errno = reason;
        return util::report_errno(path);
    }
    file = &own;
    // Rows appended to an earlier export begin on a new line.
    if (format != row_format::sql && own.length() > 0) {
        has_header = true;
        between = "\n";
    }
    return true;
}

bool row_file::write(const xstring_view& text) {
    buffer.append(text);
    return buffer.length < write_size || flush();
}

bool row_file::write(const dataset& rows) {
    if (!has_header) write_header(rows);
    has_header = true;
    for (const dataset::row& line : rows.lines) {
        buffer.append(between);
        if (format == row_format::sql)
            write_literals(line);
        else
            write_cells(line);
        if (buffer.length >= write_size && !flush()) return false;
    }
    return true;
}

bool row_file::close() {
    if (file != &own) return flush();
    if (!flush() || !own.finish())
        return errno == EEXIST ? refuse_existing() : util::report_errno(path);
    if (cut_names)
        util::refuse(
            "note: a column's name holds the separator or a line feed: it can't be read back\n");
    if (cut_texts)
        util::refuse(
            "note: a text holds the separator or a line feed: export as csvs to read it back\n");
    if (cut_cells)
        util::refuse("note: a cell holds the separator: export with another one to read it back\n");
    return true;
}

bool row_file::is_cut(u64 from, bool last) const {
    const xstring_view cell(buffer.data + from, buffer.length - from);
    const i64 end = last ? -1 : i64(cell.length - argument.length);
    return find_first(cell, argument) != end || find_first(cell, "\n") >= 0;
}

void row_file::write_header(const dataset& rows) {
    if (format == row_format::sql) {
        between = "\ninsert into " + normal_name(argument) + " (";
        for (u64 i = 0; i < rows.cols(); ++i) {
            if (i) between.append(", ");
            between.append(normal_name(rows.names[i]));
        }
        between.append(" ) values ( ");
        return;
    }
    for (u64 i = 0; i < rows.cols(); ++i) {
        const u64 from = buffer.length;
        const bool last = i + 1 == rows.cols();
        buffer.append(rows.names[i]);
        if (!last) buffer.append(argument);
        cut_names = cut_names || is_cut(from, last);
    }
    buffer.append("\n");
}

void row_file::write_literals(const dataset::row& line) {
    for (u64 i = 0; i < line.values.size; ++i) {
        if (i) buffer.append(", ");
        buffer.append(val::format_str(line.values[i]));
    }
    buffer.append(" );");
}

void row_file::write_cells(const dataset::row& line) {
    const u64 start = buffer.length;
    // Numbers, dates and hexadecimal digits contain none of these: such cells need no check.
    const bool is_usual = find_first(",;|\t", argument) >= 0;
    text_room room;
    for (u64 i = 0; i < line.values.size; ++i) {
        const val& v = line.values[i];
        const xstring_view text = val::exact_str(v, room);
        const u64 from = buffer.length;
        const bool last = i + 1 == line.values.size;
        const bool is_text = v.info().is_string();
        const bool is_hex = is_text && format == row_format::csvs;
        if (is_hex)
            buffer.append(hex_from_raw(text.data, static_cast<u32>(text.length), ""));
        else
            buffer.append(text);
        if (!last) buffer.append(argument);
        if (is_text && !is_hex)
            cut_texts = cut_texts || is_cut(from, last);
        else if (!is_usual)
            cut_cells = cut_cells || is_cut(from, last);
    }
    if (buffer.length == start) buffer.append(argument);  // a blank line is no row
    between = "\n";
}

bool row_file::flush() {
    const bool done = file->write(buffer.data, buffer.length);
    buffer.resize(0);
    return done;
}

// --- a whole result set ---

namespace {

bool export_rows(const dataset& rows, row_format format, const xstring& argument,
                 const xstring& head, const xstring& path, bool overwrite, bool append) {
    row_file file(format, argument);
    if (rows.cols() == 0) return util::refuse("there is no column to write.\n");
    if (!file.open(path, overwrite, append)) return false;
    (void)(file.write(head) && file.write(rows));
    return file.close();
}

}  // namespace

bool dataset::export_csv(const xstring& path, const xstring& separator, bool overwrite,
                         bool append) const {
    return export_rows(*this, row_format::csv, separator, {}, path, overwrite, append);
}

bool dataset::export_csvs(const xstring& path, const xstring& separator, bool overwrite,
                          bool append) const {
    return export_rows(*this, row_format::csvs, separator, {}, path, overwrite, append);
}

bool dataset::export_sql(const xstring& path, const xstring& table, const xstring& head,
                         bool overwrite, bool append) const {
    return export_rows(*this, row_format::sql, table, head, path, overwrite, append);
}

}  // namespace vor::db::disk
